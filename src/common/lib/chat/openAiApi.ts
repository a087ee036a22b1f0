/** What the main process and the window agree on about OpenAI-compatible endpoints. */

/** The feature that adds endpoints beyond this computer's own engines, as every text names it to the user. */
export const HYBRID_CLOUD_NAME = 'Hybrid Cloud'

/**
 * The root of a server's API. An address that already names a version keeps it; any other gets "/v1". Gemini names its
 * version ahead of the kind of the API.
 */
export function openAiApiBase(baseUrl: string): string {
  const base = baseUrl.replace(/\/$/, '')
  return /\/v(\d+|\d+beta\/openai)\/?$/.test(base) ? base : `${base}/v1`
}
