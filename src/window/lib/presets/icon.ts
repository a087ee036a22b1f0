/** The centred square of a picture as a PNG data URI: the icon of a preset that the user makes. */
export async function presetIconFromFile(file: Blob, size = 256): Promise<string> {
  const picture = await createImageBitmap(file)
  try {
    const side = Math.min(picture.width, picture.height)
    const canvas = document.createElement('canvas')
    canvas.width = size
    canvas.height = size
    const context = canvas.getContext('2d')
    if (!context) throw new Error('Canvas 2D context unavailable')
    context.drawImage(picture, (picture.width - side) / 2, (picture.height - side) / 2, side, side, 0, 0, size, size)
    return canvas.toDataURL('image/png')
  } finally {
    picture.close()
  }
}
