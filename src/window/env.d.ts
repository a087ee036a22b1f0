/** Facts about the build, which the bridge script puts beside `hostApi`. */
interface EnvVars {
  platformTitle?: string
  debugToolsEnabled: boolean
  productVersion: string
  gitCommit: string
  gitTag: string
}

declare var envVars: EnvVars
