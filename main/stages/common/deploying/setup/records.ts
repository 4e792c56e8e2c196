// The setup of a test environment: what its form sends, and what it is shown.

import type { DeploySetup, HostPort } from '../../../../../common/deploy-setup'

/** These fields are shown as they are. */
export type PlainFields = Omit<
  DeploySetup,
  'ports' | 'extraHosts' | 'compose' | 'env' | 'derived' | 'former' | 'vercel' | 'githubActions'
>

/** What the setup's dialogs send. A field that is left out keeps its value. */
export interface SetupInput extends Partial<Omit<PlainFields, 'containerPort'>> {
  containerPort?: number | string | null
  /** The application's own port first: "3000→8080, 5432:5432", or rows. Empty: chosen automatically. */
  ports?: string | readonly { container: number | string; host: number | string }[] | null
  /** What older callers send: the application's own port on the host. */
  hostPorts?: unknown
  composeFile?: string | null
  composeService?: string | null
  /** Lines "NAME=value"; within the application, names with their values. */
  env?: string | Readonly<Record<string, string>>
  /** The variables are laid over what is set, instead of replacing it. */
  envMerge?: boolean
  extraHosts?: string | readonly string[] | null
  vercelTeam?: string | null
  vercelProject?: string | null
  githubActionsWorkflow?: string | null
}

/** Without any variable's value. */
export interface SetupView extends PlainFields {
  /** Undefined: never decided. Null: no compose file. */
  composeFile?: string | null
  composeService: string | null
  envKeys: string[]
  /** Those that the application has worked out itself. */
  derivedKeys: string[]
  ports: readonly HostPort[]
  extraHosts: readonly string[]
  vercelTeam: string | null
  vercelProject: string | null
  githubActionsWorkflow: string | null
}
