/**
 * Every outside address and pin that installers use. Whoever ships a release fills in the empty ones; until then the
 * feature behind one fails with a message that says so.
 */

/** The code-hosting site, which a mirror can replace. */
export function codeHost(): string {
  return process.env.ZMBX_CODE_HOST || 'https://github.com'
}

export const portableGit = {
  path: '/git-for-windows/git/releases/download/v2.51.2.windows.1/PortableGit-2.51.2-64-bit.7z.exe',
  sha256: 'f5764d546ff9a2511b50ec4e20424c5f4669de1695abc3fa4128e7f7d4a7b2cd',
}

/** Whoever moves to another version puts the checksums of its archives here. */
export const uvRelease = {
  version: '0.12.9',
  archives: {
    'linux-x64': {
      file: 'uv-x86_64-unknown-linux-gnu.tar.gz',
      sha256: 'ec7a99cd05e0cd7f80243f135ce1361c76835cb0ee60055d14d20eba8eba1460',
    },
    'linux-arm64': {
      file: 'uv-aarch64-unknown-linux-gnu.tar.gz',
      sha256: 'c36fe17937ff6bd16dc42fc13854b5465999fcab2efe0af559381e945e3c6001',
    },
    'win32-x64': {
      file: 'uv-x86_64-pc-windows-msvc.zip',
      sha256: 'ddbfcee1ac615a0499f6aa97b5ec8ebdf3ee4a7714a48055ec2ba0030e3cf810',
    },
    'darwin-arm64': {
      file: 'uv-aarch64-apple-darwin.tar.gz',
      sha256: '301f72afaf54060f92da7016cb0115bd077f43a9c8e39c1d8170a0bac80fd398',
    },
  },
}

/** What ComfyUI and its custom nodes are cloned from. */
export const comfyUiRepository = '/comfyanonymous/ComfyUI'

/** The host of the GPU maker's packages for Linux. */
export const gpuPackageHost = ''

/** The shim that maps calls of the maker's GPU extension onto CUDA. */
export const hijacks = { repository: '', commit: '' }

/** The maker's model server. Its releases lie in a storage of packages and, for Linux, on the code-hosting site as well. */
export const modelServer = {
  storage: '',
  /** Whose repository it is on the code-hosting site. */
  owner: '',
  /** Checksums by the name of the archive. */
  sha256: {} as Record<string, string>,
  /** The maker's number among the makers of PCI devices, in hexadecimal. */
  pciVendor: '',
  npuDriver: '',
}

/** The storage of the model server's packages, which a mirror can replace; nothing in a build that knows none. */
export function modelServerStorage(): string {
  return process.env.ZMBX_MODEL_SERVER_STORAGE || modelServer.storage
}

/** A partner's program for pictures, with the scripts in its package that register a service of Windows and remove it. */
export interface PartnerPackages {
  baseUrl: string
  /** The part number of the package that this release brings. */
  part: string
  /** Checksums by the name of the archive. */
  sha256: Record<string, string>
  createScript: string
  deleteScript: string
}

export const partnerPackages: PartnerPackages = {
  baseUrl: '',
  part: '',
  sha256: {},
  createScript: '',
  deleteScript: '',
}

/** The partner's build of llama.cpp. Its scripts run as administrator, so an archive without a pinned checksum is refused. */
export interface OffloadPackage {
  /** Ends in "Nimbrel_<build>_x64.zip". */
  address: string
  sha256: string
  createScript: string
  deleteScript: string
  /** The first configuration file as an older build called it. */
  legacyConfigName: string
}

export const offloadPackage: OffloadPackage = {
  address: '',
  sha256: '',
  createScript: '',
  deleteScript: '',
  legacyConfigName: '',
}

/** Programs are only fetched over a connection that nobody can change, or from this computer. */
export function requireSecureAddress(address: string): string {
  const { protocol, hostname } = new URL(address)
  if (protocol === 'https:' || (protocol === 'http:' && ['127.0.0.1', 'localhost'].includes(hostname))) return address
  throw new Error(`${address} is not fetched: only https addresses are`)
}

export function requireConfigured(value: string, what: string): string {
  if (!value) throw new Error(`This build has no ${what}, so this part can't be installed`)
  return value
}
