/** Whether the user has asked the system for less motion. Styles follow the tokens; this is for what scripts move. */
export function wantsStillness(): boolean {
  return matchMedia('(prefers-reduced-motion: reduce)').matches
}
