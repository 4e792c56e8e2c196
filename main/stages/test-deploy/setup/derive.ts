// What the application needs to be told when it starts, and what of that can be worked out without asking anybody.

import type { ComposeModel } from '../../../deploy/compose/model'
import type { VariableNeed } from '../records'

export interface DeriveFrom {
  hostname: string
  https: boolean
  containerPort: number | null
  model: ComposeModel | null
  /** What is set already. */
  set: Readonly<Record<string, string>>
  /** Of the version that runs on the host: what was generated for it must stay, or its data can't be decrypted. */
  running?: Readonly<Record<string, string>>
}

export interface Derived {
  values: Record<string, string>
  /** "the test address" */
  reasons: Record<string, string>
  /** Those that nobody can know but the user. */
  needs: VariableNeed[]
}

/** Named by the example files and the compose file of a checkout. */
export async function variableNeeds(_folder: string, _composeFile: string | null): Promise<VariableNeed[]> {
  throw new Error('This isn’t built yet.')
}

export function derive(_needs: readonly VariableNeed[], _from: DeriveFrom): Derived {
  throw new Error('This isn’t built yet.')
}
