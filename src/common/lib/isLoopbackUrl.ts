/** Compares the host itself: an address such as `http://localhost.example.org` only looks like this computer. */
export function isLoopbackUrl(url: string): boolean {
  const { protocol, hostname } = URL.parse(url) ?? {}
  return protocol === 'http:' && (hostname === 'localhost' || hostname === '127.0.0.1')
}
