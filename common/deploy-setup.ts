// How a project reaches a server: what the user has decided in the setup of an environment.

interface SetupField {
  label: string
  /** One line of text, null where it is left empty. The dialog for a host of one's own asks for all of them by these records. */
  isText?: true
  note?: string
}

/** What the fields are called, in the dialogs and in what agents suggest. */
export const SETUP_FIELDS = {
  hostname: { label: 'Test address' },
  containerPort: { label: 'Container port' },
  smokePaths: { label: 'Smoke test paths' },
  dockerfile: { label: 'Dockerfile', isText: true },
  composeFile: { label: 'Compose file' },
  composeService: { label: 'Compose service' },
  /** Where the proxy forwards to; null: the host itself. */
  forwardHost: { label: 'Forward host', isText: true, note: 'How the proxy reaches the test host.' },
  /** Where the name points to; null: to the proxy. */
  dnsTarget: { label: 'DNS target', isText: true, note: 'A name gets a CNAME, an IP an A record.' },
  proxied: { label: 'Proxy through Cloudflare' },
  ports: { label: 'Ports' },
  /** What agents and older callers name in the place of `ports`. */
  hostPorts: { label: 'Host ports' },
  extraHosts: { label: 'Extra hosts' },
} as const satisfies Record<string, SetupField>

type SetupFields = typeof SETUP_FIELDS
export type SetupText = {
  [Of in keyof SetupFields]: SetupFields[Of] extends { isText: true } ? Of : never
}[keyof SetupFields]

export const SETUP_TEXTS = Object.entries<SetupField>(SETUP_FIELDS).flatMap(([name, { isText }]) =>
  isText ? (name as SetupText) : [],
)

export interface HostPort {
  container: number
  host: number
}

export interface DeploySetup extends Partial<Record<SetupText, string | null>> {
  /** In small letters; may be empty where a hosting service gives the address. */
  hostname: string
  /** The port that the application listens on. */
  containerPort: number | null
  /** Visitors reach the address through Cloudflare's own proxy. */
  proxied: boolean
  smokePaths: readonly string[]
  dockerfile: string | null
  /** Null: the project has a Dockerfile and no compose file is to be used. Undefined: nobody has decided yet. */
  compose?: { file: string; service: string } | null
  env: Readonly<Record<string, string>>
  /** Names whose values the application has worked out itself. */
  derived?: readonly string[]
  /**
   * Secret values that were replaced since, the newest last. Containers that were started with them may still print them, so logs go on
   * hiding them.
   */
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
