// The verdict on each requirement: what the verifying agent says counts only as far as the browser has seen it.

import type { LlmReviewMode } from '../../../core/bridge/testing-policy'
import { jsonAnswer } from '../../common/json-answer'
import { isObject } from '../../common/text'
import { expectsSomething } from '../plan/steps'
import { words } from '../plan/words'
import type { RequirementCheck, ScenarioResult, ValidationPlan, ValidationStep, Verdict } from '../records'

const LONGEST = { id: 40, note: 300, summary: 800 }

/** Trying the requirement may take typing, say. */
const UNTRIED = 'No scenario tries it: try it yourself, then ignore it here with what you have seen.'

/** Pages of errors and of apps that have one page for all addresses often answer 200. */
const ONLY_ANSWERED = 'Only its address was seen to answer: look at the screenshot.'

interface Answer {
  verified: boolean
  evidence: string[]
  note: string | null
}

/** Without the agent's text, the scenarios speak for themselves. */
export function verify(
  text: string | null,
  { requirements }: Pick<ValidationPlan, 'requirements'>,
  scenarios: readonly ScenarioResult[],
  mode: LlmReviewMode,
): Verdict {
  const answer = jsonAnswer(text ?? '')
  const answers = answersIn(answer?.requirementChecks, new Set(scenarios.map(({ key }) => key)))
  const keysOf = (isOne: (scenario: ScenarioResult) => boolean) =>
    new Set(scenarios.filter(isOne).map(({ key }) => key))
  const seen = { passed: keysOf(showsSomething), failed: keysOf(({ status }) => status === 'failed') }
  const answered = keysOf(({ steps }) => !showsMore(steps))
  return {
    summary: words(answer?.summary, LONGEST.summary) || null,
    requirements: requirements.map(({ id, text, scenarioIds }) => {
      const judged = judge(scenarioIds, answers.get(id) ?? null, seen, mode)
      const isThin = judged.verified && judged.evidence.every(key => answered.has(key))
      const note = isThin ? [ONLY_ANSWERED, judged.note].filter(Boolean).join(' ') : judged.note
      return { id, text, ...judged, note: note?.slice(0, LONGEST.note) ?? null }
    }),
  }
}

/** Than that the browser got a page, of whatever. */
const showsMore = (steps: readonly ValidationStep[]): boolean =>
  steps.some(step => step.action === 'expect_text' || (step.action === 'expect_status' && step.status >= 300))

const showsSomething = ({ status, steps }: ScenarioResult) =>
  (status === 'passed' || status === 'flaky') && expectsSomething(steps)

function answersIn(checks: unknown, known: ReadonlySet<string>): Map<string, Answer> {
  const answers = new Map<string, Answer>()
  for (const check of Array.isArray(checks) ? checks.filter(isObject) : []) {
    const id = words(check.requirementId, LONGEST.id)
    const evidence = Array.isArray(check.evidence) ? check.evidence : []
    if (id) {
      answers.set(id, {
        verified: check.verified === true,
        evidence: unique(evidence.map(key => words(key, LONGEST.id))).filter(key => known.has(key)),
        note: words(check.note, LONGEST.note) || null,
      })
    }
  }
  return answers
}

interface Seen {
  /** Keys of scenarios, like the others here. */
  passed: ReadonlySet<string>
  failed: ReadonlySet<string>
}

function judge(
  planned: readonly string[],
  answer: Answer | null,
  { passed, failed }: Seen,
  mode: LlmReviewMode,
): Pick<RequirementCheck, 'verified' | 'evidence' | 'note'> {
  if (!planned.length) return { verified: false, evidence: [], note: UNTRIED }
  const hasFailed = !planned.some(key => passed.has(key))
  // What was planned for something else shows nothing of it, whatever the agent makes of that. A failure counts wherever it is seen.
  const named = (answer?.evidence ?? []).filter(key => planned.includes(key) || failed.has(key))
  const evidence = named.length && !hasFailed ? named : [...planned]
  const isProof = (key: string) => passed.has(key) && planned.includes(key)
  const proof = evidence.filter(isProof)
  const open = (note: string | null) => ({ verified: false, evidence, note })

  if (!proof.length && (!answer || answer.verified)) {
    const which = evidence.length ? ` (${evidence.join(', ')} failed)` : ''
    return open(`No passing scenario proves it${which}.`)
  }
  if (!answer) {
    const others = evidence.filter(key => !passed.has(key))
    if (others.length) return open(`${others.join(', ')} failed, and the agent gave no verdict.`)
    if (mode === 'strict') return open('Its scenarios passed, but the agent gave no verdict.')
    return {
      verified: true,
      evidence: proof,
      note: 'Proved by the planned scenarios (the agent gave no verdict).',
    }
  }
  if (answer.verified) return { verified: true, evidence: proof, note: answer.note }
  const all = unique([...planned, ...answer.evidence])
  const holds = all.filter(isProof)
  if (mode === 'strict' || !holds.length || all.some(key => failed.has(key))) return open(answer.note)
  const note = `Advisory: its scenarios passed; the verifier noted: ${answer.note ?? 'no reason given'}`
  return { verified: true, evidence: holds, note: note.slice(0, LONGEST.note) }
}

const unique = (keys: readonly string[]) => [...new Set(keys)]
