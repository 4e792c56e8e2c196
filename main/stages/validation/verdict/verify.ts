// Decides on each requirement. The verifying agent's judgement only counts as far as the browser's results support it.

import type { LlmReviewMode } from '../../../core/bridge/testing-policy'
import { jsonAnswer } from '../../common/json-answer'
import { isObject } from '../../common/text'
import { expectsSomething } from '../plan/steps'
import { plainWords } from '../plan/words'
import type { RequirementCheck, ScenarioResult, ValidationPlan, ValidationStep, Verdict } from '../records'

const LONGEST = { id: 40, note: 300, summary: 800 }

/** The note on a requirement that the browser's steps can't try, because it takes typing into a form, for example. */
const UNTRIED = 'No scenario tries it: try it yourself, then ignore it here with what you have seen.'

/** The note when only a status of 200 was seen. That shows little: error pages often answer 200, too. */
const ONLY_ANSWERED = 'Only its address was seen to answer: look at the screenshot.'

interface Answer {
  verified: boolean
  evidence: string[]
  note: string | null
}

/** `text` is the agent's answer. Without one, the scenarios alone decide. */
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
  const seenScenarios = {
    passed: keysOf(showsSomething),
    failed: keysOf(({ status }) => status === 'failed'),
  }
  const statusOnly = keysOf(({ steps }) => !showsContent(steps))
  return {
    summary: plainWords(answer?.summary, LONGEST.summary) || null,
    requirements: requirements.map(({ id, text, scenarioIds }) => {
      const judged = judge(scenarioIds, answers.get(id) ?? null, seenScenarios, mode)
      const isThin = judged.verified && judged.evidence.every(key => statusOnly.has(key))
      const note = isThin ? [ONLY_ANSWERED, judged.note].filter(Boolean).join(' ') : judged.note
      return { id, text, ...judged, note: note?.slice(0, LONGEST.note) ?? null }
    }),
  }
}

/** Whether the steps expect more than that some page answers: a text, or a status such as 404. */
const showsContent = (steps: readonly ValidationStep[]): boolean =>
  steps.some(step => step.action === 'expect_text' || (step.action === 'expect_status' && step.status >= 300))

const showsSomething = ({ status, steps }: ScenarioResult) =>
  (status === 'passed' || status === 'flaky') && expectsSomething(steps)

function answersIn(checks: unknown, scenarioKeys: ReadonlySet<string>): Map<string, Answer> {
  const answers = new Map<string, Answer>()
  for (const check of Array.isArray(checks) ? checks.filter(isObject) : []) {
    const id = plainWords(check.requirementId, LONGEST.id)
    const evidence = Array.isArray(check.evidence) ? check.evidence : []
    if (id) {
      answers.set(id, {
        verified: check.verified === true,
        evidence: unique(evidence.map(key => plainWords(key, LONGEST.id))).filter(key =>
          scenarioKeys.has(key),
        ),
        note: plainWords(check.note, LONGEST.note) || null,
      })
    }
  }
  return answers
}

interface SeenScenarios {
  /** Keys of the scenarios. */
  passed: ReadonlySet<string>
  failed: ReadonlySet<string>
}

/**
 * `planned` are the keys of the scenarios that were planned for the requirement. Only those of them that have passed prove it, whatever
 * the agent says.
 */
function judge(
  planned: readonly string[],
  answer: Answer | null,
  { passed, failed }: SeenScenarios,
  mode: LlmReviewMode,
): Pick<RequirementCheck, 'verified' | 'evidence' | 'note'> {
  if (!planned.length) return { verified: false, evidence: [], note: UNTRIED }
  const hasProof = planned.some(key => passed.has(key))
  // The agent may name other scenarios, too. One that has passed shows nothing of this requirement, but one that has failed may.
  const namedEvidence = (answer?.evidence ?? []).filter(key => planned.includes(key) || failed.has(key))
  const evidence = namedEvidence.length && hasProof ? namedEvidence : [...planned]
  const isProof = (key: string) => passed.has(key) && planned.includes(key)
  const proof = evidence.filter(isProof)
  const unverified = (note: string | null) => ({ verified: false, evidence, note })

  if (!proof.length && (!answer || answer.verified)) {
    const list = evidence.length ? ` (${evidence.join(', ')} failed)` : ''
    return unverified(`No passing scenario proves it${list}.`)
  }
  if (!answer) {
    const unproven = evidence.filter(key => !passed.has(key))
    if (unproven.length) return unverified(`${unproven.join(', ')} failed, and the agent gave no verdict.`)
    if (mode === 'strict') return unverified('Its scenarios passed, but the agent gave no verdict.')
    return {
      verified: true,
      evidence: proof,
      note: 'Proved by the planned scenarios (the agent gave no verdict).',
    }
  }
  if (answer.verified) return { verified: true, evidence: proof, note: answer.note }

  // The agent has doubts although the scenarios have passed. Unless the mode is strict, the doubts become a note.
  const relevantKeys = unique([...planned, ...answer.evidence])
  const provingKeys = relevantKeys.filter(isProof)
  const hasFailure = relevantKeys.some(key => failed.has(key))
  if (mode === 'strict' || !provingKeys.length || hasFailure) return unverified(answer.note)
  const note = `Advisory: its scenarios passed; the verifier noted: ${answer.note ?? 'no reason given'}`
  return { verified: true, evidence: provingKeys, note: note.slice(0, LONGEST.note) }
}

const unique = (keys: readonly string[]) => [...new Set(keys)]
