/** How loud a microphone is. */

const EVERY_MS = 100
const QUIETEST_SHOWN = -60

export interface LevelMeter {
  analyser: AnalyserNode
  close(): void
}

/** Tells the level, from 0 to 100, ten times a second. */
export function followLevel(stream: MediaStream, tell: (level: number) => void): LevelMeter {
  // The stream is measured and not played, since nothing leads on to the context's destination.
  const context = new AudioContext()
  const analyser = context.createAnalyser()
  analyser.fftSize = 2048
  context.createMediaStreamSource(stream).connect(analyser)
  const timer = setInterval(() => {
    // Spreads -60 to 0 decibels over 0 to 1: -20 gives 40 / 60, told as about 67.
    const share = (levelOf(analyser) - QUIETEST_SHOWN) / -QUIETEST_SHOWN
    tell(Math.min(100, Math.max(0, share * 100)))
  }, EVERY_MS)
  return {
    analyser,
    // The stream's own tracks run on.
    close() {
      clearInterval(timer)
      void context.close()
    },
  }
}

/** Decibels below the loudest. */
export function levelOf(analyser: AnalyserNode): number {
  const magnitudes = new Uint8Array(analyser.frequencyBinCount)
  analyser.getByteFrequencyData(magnitudes)
  const mean = magnitudes.reduce((sum, magnitude) => sum + magnitude, 0) / magnitudes.length
  // The floor of 1 keeps the logarithm finite in silence. A mean of 25.5 is a tenth of 255, so
  // -20.
  return 20 * Math.log10(Math.max(mean, 1) / 255)
}
