/** The variables of an environment as they are edited. Their stored values are never shown, only the names. */

import type { SetupInput } from '../../../../main/stages/common/deploying/setup/records'
import type { DeployFacts } from '../../../../main/stages/test-deploy/records'

export type EnvExample = NonNullable<DeployFacts['envExample']>

export interface VariablesEdit {
  /** What the typed lines do with the stored variables. Null: nothing is typed, and what is stored stays. */
  editEnv: 'replace' | 'merge' | null
  /** What is typed: lines "NAME=value". */
  env: string
}

export const KEEP: VariablesEdit = { editEnv: null, env: '' }

/**
 * How the field begins. `stored` is undefined for a first setup, which begins with the repository's example. Whoever has removed all
 * variables since isn't offered the example's values again.
 */
export function variablesEdit(
  stored: readonly string[] | undefined,
  example: EnvExample | null,
): VariablesEdit {
  if (!stored) return { editEnv: 'replace', env: example?.text ?? '' }
  return stored.length ? KEEP : { editEnv: 'merge', env: '' }
}

export const variablesInput = ({ editEnv, env }: VariablesEdit): Pick<SetupInput, 'env' | 'envMerge'> =>
  editEnv ? { env, envMerge: editEnv === 'merge' } : {}

/** The lines of the example that set these variables. */
export const linesFor = ({ text }: EnvExample, names: readonly string[]): string =>
  text
    .split('\n')
    .filter(line => names.includes(line.split('=', 1)[0]!))
    .join('\n')
