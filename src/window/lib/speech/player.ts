/** Plays one sound at a time: the next silences the last at once. */

export function createPlayer(onEnd: () => void) {
  let current: HTMLAudioElement | undefined

  function stop(): void {
    const audio = current
    current = undefined
    if (!audio) return
    audio.pause()
    // An object stays in memory as long as its address. To any other address this does nothing.
    URL.revokeObjectURL(audio.src)
    audio.removeAttribute('src')
  }

  /** Settles when it is heard, and rejects what can't be played. */
  async function play(address: string): Promise<void> {
    stop()
    const audio = new Audio(address)
    current = audio
    // An element that loses its source reports an error, which must not end its successor.
    const end = () => {
      if (current !== audio) return
      stop()
      onEnd()
    }
    audio.addEventListener('ended', end)
    await audio.play()
    // Of what can't even begin the browser tells twice, and the event comes before the rejection.
    audio.addEventListener('error', end)
  }

  return { play, stop }
}
