// Which checks there are, in the order in which they run and are shown, and which of them a stage runs.

import type { CheckKey } from '../../../common/checks'
import type { Stage } from '../../session/records'
import type { CheckDefinition } from './definition'
import { build } from './kinds/docker/check'
import { lint } from './kinds/lint'
import { playwright } from './kinds/playwright/check'
import { llmReview } from './kinds/review/check'
import { semgrep } from './kinds/semgrep'
import { sonarqube } from './kinds/sonar/check'
import { typecheck } from './kinds/typecheck'
import { unitTests } from './kinds/unit-tests'

const DEFS: Record<CheckKey, CheckDefinition> = {
  lint,
  typecheck,
  unit: unitTests,
  build,
  semgrep,
  sonarqube,
  playwright,
  llm_review: llmReview,
}
export const ALL_DEFS: readonly CheckDefinition[] = Object.values(DEFS)

/** Except in a quick stage, these run only where their tool is chosen for the stage. */
const OPTIONAL: readonly CheckDefinition[] = [semgrep, sonarqube, playwright]
/** All that a quick stage runs. */
const QUICK: readonly CheckDefinition[] = [lint, typecheck, playwright]

export const suiteFor = ({ mode, tools }: Pick<Stage, 'mode' | 'tools'>): CheckDefinition[] =>
  mode === 'quick'
    ? [...QUICK]
    : ALL_DEFS.filter(def => !OPTIONAL.includes(def) || tools.includes(def.toolId))

export const inSuiteOrder = <Row extends { def: CheckDefinition }>(rows: readonly Row[]): Row[] =>
  [...rows].sort((one, other) => ALL_DEFS.indexOf(one.def) - ALL_DEFS.indexOf(other.def))
