/** The developer tracing configuration of a run; null in its place means that tracing is off. */
export interface LaminarConfig {
  projectApiKey: string
  /** Scheme and host, without a port. */
  baseUrl: string
  httpPort: number
  grpcPort: number
  maxChars: number
}
