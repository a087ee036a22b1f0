/**
 * The form in which a page may read a media file's bytes: the browser shows pictures under the scheme, but fetches and reads
 * pixels only from web addresses. Stored data keeps the scheme.
 */
const SCHEME = 'zmbx-media://'

export function readableUrl(url: string): string {
  return url.startsWith(SCHEME) ? `https://media.zembrix.localhost/${url.slice(SCHEME.length)}` : url
}
