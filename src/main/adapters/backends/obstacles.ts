/**
 * What keeps an installation from its end though nothing is wrong with the component, and what the user can do about it.
 * The programs that install say it in words of their own: Node.js, uv, pip, git and tar, on any system.
 */
import type { TextCode } from '../../../common/lib/codedTexts.ts'

/** The first that fits counts. A lost connection comes late: its words stand around other reasons as well. */
const OBSTACLES: [TextCode, RegExp][] = [
  [
    'install/disk-full',
    /ENOSPC|no space left on device|os error (?:28|112|122)\b|not enough space on the disk|quota exceeded/i,
  ],
  [
    'install/no-memory',
    /ENOMEM|cannot allocate memory|can't allocate memory|MemoryError|os error (?:12|1455)\b|WinError 1455\b|paging file is too small|ended by SIGKILL/i,
  ],
  [
    'install/no-right',
    /EACCES|EPERM|EROFS|EBUSY|permission denied|access is denied|read-only file system|os error (?:13|30)\b|(?<!broken pipe \()os error 32\b/i,
  ],
  [
    'install/proxy',
    /tunnel error|tunnel failed|proxy auth|HTTP code \d+ from proxy|HTTP Tunneling|could not resolve proxy|connect to proxy/i,
  ],
  ['install/certificate', /\bcertificate\b|CERT_|SSL certificate|SEC_E_UNTRUSTED_ROOT/i],
  ['install/refused', /\b(?:Unauthorized|Forbidden)\b|(?:HTTP|status|error:) (?:401|403|451)\b/],
  [
    'install/overloaded',
    /Too Many Requests|Service Unavailable|Bad Gateway|Gateway Time-?out|Internal Server Error|(?:HTTP|status|error:) (?:429|5\d\d)\b/i,
  ],
  [
    'install/gone',
    /\bNot Found\b|\b410 Gone\b|(?:HTTP|status|error:) (?:404|410)\b|repository '.*' not found|no valid download URL|not found in the package registry|there are no versions of/,
  ],
  [
    'install/no-build',
    /doesn't have a source distribution or wheel|has no wheels with|Failed to build `|There is no pinned uv/,
  ],
  [
    'install/damaged',
    /hash mismatch|checksum|sha256 is|bad CRC|failed to extract archive|invalid package format|is not a (?:zip|gzip) archive|not a zip archive/i,
  ],
  [
    'install/no-connection',
    /fetch failed|\bENOTFOUND|EAI_AGAIN|ECONN(?:REFUSED|RESET)|ETIMEDOUT|ENETUNREACH|EHOSTUNREACH|other side closed|socket hang up|error sending request|dns error|could not resolve host|couldn't connect to server|name resolution|download truncated|early EOF/i,
  ],
]

export function obstacleIn(text: string): TextCode | undefined {
  return OBSTACLES.find(([, words]) => words.test(text))?.[0]
}
