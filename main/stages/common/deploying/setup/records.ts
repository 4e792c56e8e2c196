// The records of an environment's setup: what its dialogs send, and what they are shown.

import type { DeploySetup, HostPort } from '../../../../../common/deploy-setup'

/** The fields that are shown as they are stored. */
export type PlainFields = Omit<
  DeploySetup,
  'ports' | 'extraHosts' | 'compose' | 'env' | 'derived' | 'former' | 'vercel' | 'githubActions'
>

/** What the setup's dialogs send. A field that is left out keeps its value. */
export interface SetupInput extends Partial<Omit<PlainFields, 'containerPort'>> {
  containerPort?: number | string | null
  /** The application's own port first: "3000→8080, 5432:5432", or rows. Empty: chosen automatically. */
  ports?: string | readonly { container: number | string; host: number | string }[] | null
  /** The host's port for the application, as older callers send it. */
  hostPorts?: unknown
  composeFile?: string | null
  composeService?: string | null
  /** The variables as lines "NAME=value", or as names with their values. */
  env?: string | Readonly<Record<string, string>>
  /** The variables are added to those that are set, instead of replacing them all. */
  envMerge?: boolean
  extraHosts?: string | readonly string[] | null
  vercelTeam?: string | null
  vercelProject?: string | null
  githubActionsWorkflow?: string | null
}

/** The setup as people and agents are shown it: it has no variable's value. */
export interface SetupView extends PlainFields {
  /** Undefined: the user hasn't decided yet. Null: the product is deployed without a compose file. */
  composeFile?: string | null
  composeService: string | null
  envKeys: string[]
  /** Names of the variables that the application has worked out itself. */
  derivedKeys: string[]
  ports: readonly HostPort[]
  extraHosts: readonly string[]
  vercelTeam: string | null
  vercelProject: string | null
  githubActionsWorkflow: string | null
}
