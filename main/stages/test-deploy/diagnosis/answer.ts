// Reads the JSON in which an agent tells what it has found out about a failure, and which fixes it suggests. Every field is
// checked.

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

/** A list with the fix, or an empty one when it can't be read. */
function fixOf(value: unknown): DiagnosisFix[] {
  const fix = isObject(value) ? value : {}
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

/** The fields of the setup that an agent may change, as far as their values have the right form. Null: there are none. */
export function setupChanges(proposed: unknown): SetupChanges | null {
  if (!isObject(proposed)) return null
  const changes = Object.entries(AGENT_FIELDS)
    .map(([field, example]) => {
      const listRule = LIST_RULES[field as keyof typeof LIST_RULES]
      return [field, valueLike(example, proposed[field], listRule)]
    })
    .filter(([, value]) => value !== null)
  return changes.length ? Object.fromEntries(changes) : null
}

/**
 * What the items of a list look like, and how many there may be. An empty list of hosts is allowed: it removes those in the
 * setup.
 */
const LIST_RULES = {
  smokePaths: { item: /^\//, least: 1, most: 10 },
  extraHosts: { item: /:/, least: 0, most: 20 },
} satisfies { [Of in keyof AgentFields as AgentFields[Of] extends string[] ? Of : never]: object }

/**
 * The value, if it has the same type as the example. Null: it hasn't. A number has to be a port. The last parameter counts for
 * lists alone.
 */
function valueLike(example: unknown, value: unknown, { item, least, most } = LIST_RULES.extraHosts): unknown {
  if (typeof example === 'string') return textOf(value, LONGEST_PLACE)
  if (typeof example === 'number') return isPort(value) ? value : null
  if (!Array.isArray(example)) return typeof value === typeof example ? value : null
  const items = textsOf(value, Number.POSITIVE_INFINITY).filter(text => item.test(text))
  return Array.isArray(value) && items.length >= least ? items.slice(0, most) : null
}
