"""Stands in for the package of this name: whatever is loud is speech, until a tenth of a second is silent."""

import numpy
import torch


def load_silero_vad():
    return None


def get_speech_timestamps(
    sound, model, *, min_silence_duration_ms, speech_pad_ms, max_speech_duration_s, progress_tracking_callback
):
    if torch.get_num_threads() > 1:
        raise TimeoutError('With several threads it takes ten times as long')
    progress_tracking_callback(100)
    step, longest = 1600, int(max_speech_duration_s * 16_000)
    parts = []
    for start in range(0, len(sound), step):
        end = min(start + step, len(sound))
        if numpy.abs(sound[start:end]).max() < 0.01:
            continue
        if parts and parts[-1]['end'] == start and end - parts[-1]['start'] <= longest:
            parts[-1]['end'] = end
        else:
            parts.append({'start': start, 'end': end})
    return parts
