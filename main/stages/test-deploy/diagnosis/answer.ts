// What an agent has found out about a failure, and the fixes that it suggests.

import { AGENT_FIELDS, type AgentFields } from '../../common/deploying/setup/fields'
import { type Fields, isPort, textOf, textsOf } from '../../common/json-answer'
import { isObject } from '../../common/text'
import type { Diagnosis, DiagnosisFix, SetupChanges } from '../records'

const MAX_FIXES = 6
const MAX_PATCH = 20_000
export const LONGEST_PLACE = 300

const PLACES = ['code', 'setup', 'host', 'integration'] as const
const CONFIDENCES = ['high', 'medium', 'low'] as const

type Findings = Pick<Diagnosis, 'summary' | 'rootCause' | 'confidence' | 'evidence' | 'fixes'>

export const findingsOf = (answer: Fields): Findings => ({
  summary: textOf(answer.summary, 600),
  rootCause: textOf(answer.rootCause, 2000),
  confidence: CONFIDENCES.find(each => each === answer.confidence) ?? null,
  evidence: textsOf(answer.evidence, 10),
  fixes: (Array.isArray(answer.fixes) ? answer.fixes : []).slice(0, MAX_FIXES).flatMap(fixOf),
})

function fixOf(given: unknown): DiagnosisFix[] {
  const fix = isObject(given) ? given : {}
  const title = textOf(fix.title, 200)
  if (!title) return []
  const setup = setupChanges(fix.setup)
  return [
    {
      title,
      where: PLACES.find(each => each === fix.where) ?? (setup ? 'setup' : 'code'),
      detail: textOf(fix.detail) ?? '',
      files: textsOf(fix.files),
      patch: textOf(fix.patch, MAX_PATCH),
      setup,
      commands: textsOf(fix.commands, 10),
    },
  ]
}

/** Null: none that could be made. */
export function setupChanges(given: unknown): SetupChanges | null {
  if (!isObject(given)) return null
  const changes = Object.entries(AGENT_FIELDS)
    .map(([field, example]) => [field, alike(example, given[field], LISTS[field as keyof typeof LISTS])])
    .filter(([, value]) => value !== null)
  return changes.length ? Object.fromEntries(changes) : null
}

/** An empty list of hosts takes away what is set. */
const LISTS = {
  smokePaths: { item: /^\//, least: 1, most: 10 },
  extraHosts: { item: /:/, least: 0, most: 20 },
} satisfies { [Of in keyof AgentFields as AgentFields[Of] extends string[] ? Of : never]: object }

/** Null: it is of another kind. */
function alike(example: unknown, given: unknown, { item, least, most } = LISTS.extraHosts): unknown {
  if (typeof example === 'string') return textOf(given, LONGEST_PLACE)
  if (typeof example === 'number') return isPort(given) ? given : null
  if (!Array.isArray(example)) return typeof given === typeof example ? given : null
  const items = textsOf(given, Number.POSITIVE_INFINITY).filter(text => item.test(text))
  return Array.isArray(given) && items.length >= least ? items.slice(0, most) : null
}
