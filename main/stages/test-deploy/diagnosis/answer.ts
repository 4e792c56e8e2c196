// What an agent has found out about a failure, and the fixes that it suggests.

import { type Fields, isPort, textOf, textsOf } from '../../common/json-answer'
import { isObject } from '../../common/text'
import type { Diagnosis, DiagnosisFix, SetupChanges } from '../records'

const MAX_FIXES = 6
const MAX_PATCH = 20_000
export const LONGEST_PLACE = 300

const PLACES = ['code', 'setup', 'host', 'integration'] as const
const CONFIDENCES = ['high', 'medium', 'low'] as const

export type Findings = Pick<Diagnosis, 'summary' | 'rootCause' | 'confidence' | 'evidence' | 'fixes'>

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
  const changes: SetupChanges = {}
  if (isPort(given.containerPort)) changes.containerPort = given.containerPort
  const paths = textsOf(given.smokePaths, Number.POSITIVE_INFINITY).filter(path => path.startsWith('/'))
  if (paths.length) changes.smokePaths = paths.slice(0, 10)
  for (const field of ['dockerfile', 'forwardHost', 'dnsTarget', 'hostname'] as const) {
    const place = textOf(given[field], LONGEST_PLACE)
    if (place) changes[field] = place
  }
  if (typeof given.proxied === 'boolean') changes.proxied = given.proxied
  // An empty list takes away what is set.
  if (Array.isArray(given.extraHosts)) {
    const hosts = textsOf(given.extraHosts, Number.POSITIVE_INFINITY).filter(entry => entry.includes(':'))
    changes.extraHosts = hosts.slice(0, 20)
  }
  return Object.keys(changes).length ? changes : null
}
