/** False when the time is over first. Rejects with the work. */
export function settlesWithin(work: Promise<unknown>, ms: number): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const over = setTimeout(resolve, ms, false)
    work.then(() => resolve(true), reject).finally(() => clearTimeout(over))
  })
}
