"""Stands in for the package of this name: reads and writes WAV files of 16 bits."""

import wave

import numpy


def read(file, dtype, always_2d):
    try:
        with wave.open(str(file) if hasattr(file, 'is_file') else file) as sound:
            samples = numpy.frombuffer(sound.readframes(sound.getnframes()), '<i2').astype(dtype) / 32768
            return samples.reshape(-1, sound.getnchannels()).astype(dtype), sound.getframerate()
    except (wave.Error, EOFError) as error:
        raise RuntimeError('Format not recognised.') from error


def write(file, data, samplerate, format, subtype):
    with wave.open(file, 'wb') as sound:
        sound.setnchannels(1)
        sound.setsampwidth(2)
        sound.setframerate(samplerate)
        sound.writeframes((data * 32767).astype('<i2').tobytes())
