/** Into pieces of so many letters that end with a sentence, to be spoken one after another. */
export function cutText(text: string, longest: number): string[] {
  const pieces: string[] = []
  for (const sentence of segments(text, 'sentence')) {
    for (const part of sentence.length > longest ? segments(sentence, 'word') : [sentence]) {
      const longer = (pieces.at(-1) ?? '') + part
      if (pieces.length > 0 && longer.length <= longest) pieces[pieces.length - 1] = longer
      else pieces.push(part)
    }
  }
  return pieces.map((piece) => piece.trim()).filter(Boolean)
}

function segments(text: string, granularity: 'sentence' | 'word'): string[] {
  return [...new Intl.Segmenter(undefined, { granularity }).segment(text)].map(({ segment }) => segment)
}
