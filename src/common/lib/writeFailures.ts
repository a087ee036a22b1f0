/** Why a file could not be written. The main process tells it in these words, by which the window knows it. */
export const WRITE_FAILURES = {
  diskFull: 'The disk is full.',
  noRight: 'Zembrix has no right to write there.',
  outOfReach: "The folder can't be reached. If it lies on another drive, connect that drive.",
} as const
