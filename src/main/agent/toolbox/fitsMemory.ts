/** Some systems call hardly any memory free. */
const ALWAYS_FITS = 64 * 1024 * 1024

/** `times`: what the work takes of the memory, in sizes of its file. */
export function fitsMemory(size: number, times: number): boolean {
  return size <= ALWAYS_FITS || size * times <= process.availableMemory()
}
