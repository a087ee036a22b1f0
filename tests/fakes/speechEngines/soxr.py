"""Stands in for the package of this name."""

import numpy


def resample(sound, rate, wanted):
    length = round(len(sound) * wanted / rate)
    return numpy.interp(numpy.linspace(0, len(sound) - 1, length), numpy.arange(len(sound)), sound).astype('float32')
