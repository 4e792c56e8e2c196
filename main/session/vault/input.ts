// What a secret may be called, who may read it and how long it may be.

import { MOST_SECRET_STAGES } from '../../../common/limits'
import { MIN_SECRET_LENGTH } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import type { Identity } from './envelope'

export interface NewSecret extends Identity {
  /** Numbers of the stages that read it. */
  stages: number[]
  value: string
}

/** A new value for a secret. Without `stages`, the same stages read it as before. */
export type NewValue = Pick<NewSecret, 'value'> & Partial<Pick<NewSecret, 'stages'>>

const MAX_BYTES = 32 * 1024
const NAME = /^[A-Z][A-Z0-9_]{1,127}$/
/** Variables that the stages' tools themselves depend on. */
const RESERVED =
  /^(?:(?:PLOVIN|NPM_CONFIG|DYLD|LD|GIT)_.*|PATH|HOME|USER|LOGNAME|SHELL|PWD|OLDPWD|TMPDIR|LANG|TERM|NODE_OPTIONS|NODE_PATH|CI)$/

type Rule = [isBroken: boolean, message: string]

export function readNewSecret(input: Partial<NewSecret> | null): Result<NewSecret> {
  const name = String(input?.name ?? '').trim()
  const scope = input?.scope === 'project' ? 'project' : 'workspace'
  const projectId = scope === 'project' && typeof input?.projectId === 'string' ? input.projectId : null
  const stages = stagesOf(input?.stages)
  const value = textOf(input?.value)
  return accept({ name, scope, projectId, stages, value }, [
    [
      !NAME.test(name),
      'Use an environment variable name: capital letters, digits and _ (e.g. STRIPE_SECRET_KEY).',
    ],
    [RESERVED.test(name), `${name} is reserved for the stage environment.`],
    [scope === 'project' && !projectId, 'Choose the project.'],
    stagesRule(stages),
    ...valueRules(value),
  ])
}

export function readNewValue(input: Partial<NewValue> | null): Result<NewValue> {
  const value = textOf(input?.value)
  const stages = input?.stages == null ? undefined : stagesOf(input.stages)
  return accept({ value, stages }, [...valueRules(value), stagesRule(stages)])
}

/** The input, or what the first rule that it breaks says. */
function accept<T>(input: T, rules: Rule[]): Result<T> {
  const brokenRule = rules.find(([isBroken]) => isBroken)
  if (!brokenRule) return ok(input)
  const [, message] = brokenRule
  return fail('validation_failed', message)
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

function stagesOf(input: unknown): number[] {
  const numbers = Array.isArray(input) ? input.filter(stage => Number.isInteger(stage)) : []
  return [...new Set(numbers)]
    .filter(stage => stage >= 1 && stage <= MOST_SECRET_STAGES)
    .sort((one, other) => one - other)
}

const stagesRule = (stages?: number[]): Rule => [stages?.length === 0, 'Choose the stages that read it.']

/** Blanks around the value don't count: without them, it must be long enough to be found again wherever it is printed. */
const valueRules = (value: string): Rule[] => [
  [!value.trim(), 'Enter the value.'],
  [
    value.trim().length < MIN_SECRET_LENGTH,
    `A secret needs at least ${MIN_SECRET_LENGTH} characters, so it can be redacted from logs.`,
  ],
  [Buffer.byteLength(value) > MAX_BYTES, 'A secret can have up to 32 KB.'],
]
