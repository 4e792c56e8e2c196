/** The variables of an environment as they are edited. Their stored values are never shown, only the names. */

import type { SetupInput } from '../../../../main/stages/common/deploying/setup/records'
import type { DeployFacts } from '../../../../main/stages/test-deploy/records'

export type EnvExample = NonNullable<DeployFacts['envExample']>

export interface VariablesEdit {
  /** Null: what is stored stays. */
  editEnv: 'replace' | 'merge' | null
  /** Lines "NAME=value". */
  env: string
}

export const KEEP: VariablesEdit = { editEnv: null, env: '' }

/** A first setup begins with the repository's example; whoever has removed all variables isn't offered its values again. */
export function variablesEdit(
  stored: readonly string[] | undefined,
  example: EnvExample | null,
): VariablesEdit {
  if (!stored) return { editEnv: 'replace', env: example?.text ?? '' }
  return stored.length ? KEEP : { editEnv: 'merge', env: '' }
}

export const variablesInput = ({ editEnv, env }: VariablesEdit): Pick<SetupInput, 'env' | 'envMerge'> =>
  editEnv ? { env, envMerge: editEnv === 'merge' } : {}

export const linesFor = ({ text }: EnvExample, names: readonly string[]): string =>
  text
    .split('\n')
    .filter(line => names.includes(line.split('=', 1)[0]!))
    .join('\n')
