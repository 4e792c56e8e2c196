// How a project reaches a server: what the user has decided in the setup of an environment.

export interface HostPort {
  container: number
  host: number
}

export interface DeploySetup {
  /** In small letters; may be empty where a hosting service gives the address. */
  hostname: string
  /** The port that the application listens on. */
  containerPort: number | null
  /** Where the proxy forwards to; null: the host itself. */
  forwardHost?: string | null
  /** Where the name points to; null: to the proxy. */
  dnsTarget?: string | null
  /** Through Cloudflare's own proxy. */
  proxied: boolean
  smokePaths: readonly string[]
  dockerfile: string | null
  /** Undefined: never decided. */
  compose?: { file: string; service: string } | null
  env: Readonly<Record<string, string>>
  /** Names whose values the application has worked out itself. */
  derived?: readonly string[]
  /** Secret values that were replaced: what still runs, or has run, may print them. The newest last. */
  former?: readonly string[]
  /** "host" where nothing was chosen. */
  buildOn?: 'host' | 'local'
  /** The first is the application's own. */
  ports?: readonly HostPort[]
  /** "database:10.0.0.5" */
  extraHosts?: readonly string[]
  vercel?: { team: string | null; project: string | null }
  githubActions?: { workflow: string | null }
}
