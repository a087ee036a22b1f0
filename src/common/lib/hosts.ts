/** Hosts by what lies behind them, as far as their names tell. */

/** Also with the dot that may end any name. */
const THIS_COMPUTER = /^(?:localhost|.*\.localhost|127(?:\.\d+){3}|0(?:\.\d+){3}|\[::1\])\.?$/i
const PRIVATE_HOST =
  /^(?:localhost|.*\.(?:localhost|local|internal|lan|home|home\.arpa)|[^.:]+|0(?:\.\d+){3}|(?:127|10)(?:\.\d+){3}|(?:192\.168|169\.254)(?:\.\d+){2}|172\.(?:1[6-9]|2\d|3[01])(?:\.\d+){2}|100\.(?:6[4-9]|[7-9]\d|1[01]\d|12[0-7])(?:\.\d+){2}|\[.*\])\.?$/i

export function isThisComputer(host: string): boolean {
  return THIS_COMPUTER.test(host)
}

/** This computer, or another one in its network. */
export function isPrivateHost(host: string): boolean {
  return PRIVATE_HOST.test(host)
}
