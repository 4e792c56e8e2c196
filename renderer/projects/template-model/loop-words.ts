/** What a loop means, in sentences. They name a stage with its place: "04 · Screen flow" */
import { firstIterationIds, isDocumentStage, PHASE_DEFAULT_ATTEMPTS } from '../../../common/pipelines'
import type { LoopTrigger, TemplateLoop, TemplateStage } from '../../../main/session/records'
import { counted, pad2 } from '../../ui/format/numbers'
import { capitalized } from '../../ui/format/text'
import {
  approvalCountOfPhases,
  backlogStageId,
  type FailureRule,
  iterationStartId,
  type LoopPhase,
  nextPhaseOf,
  returnPathCount,
} from './loop'

type Stages = readonly TemplateStage[]

/** "a, b and c" */
export function listWords(words: readonly string[]): string {
  // An empty list gives an empty string. A single word comes back as it is, and two words are
  // joined without a comma, because the part before "and" then holds only one item.
  const last = words.at(-1) ?? ''
  return words.length > 1 ? `${words.slice(0, -1).join(', ')} and ${last}` : last
}

/**
 * The number is the stage's current place, index + 1, so the same id gets another label once
 * stages are moved. An id that is null, undefined or not in the list gives "—", and `reentryRule`
 * relies on that exact sign to notice a missing stage.
 */
export function stageLabel(stages: Stages, id: string | null | undefined): string {
  const index = stages.findIndex(stage => stage.id === id)
  return index < 0 ? '—' : `${pad2(index + 1)} · ${stages[index]!.name.trim() || 'Untitled stage'}`
}

/** What later iterations keep of a stage: the name of its output, or of the stage when it has none. */
const keptName = (stages: Stages, stage: TemplateStage) =>
  stage.artifactName.trim() || stageLabel(stages, stage.id)

/** The stages that run in the first iteration only. */
const firstOnlyStages = (stages: Stages, loop: TemplateLoop) => {
  const ids = firstIterationIds(loop, stages)
  return stages.filter(({ id }) => ids.includes(id))
}

export function firstIterationSummary(stages: Stages, loop: TemplateLoop): string {
  const firstOnly = firstOnlyStages(stages, loop)
  if (!firstOnly.length) return 'None · every stage runs again'
  const names = firstOnly.map(stage => keptName(stages, stage))
  return `${counted(names.length, 'stage')} · ${names.join(', ')}`
}

/** "07 – 10", or "07" */
const span = (first: number, last: number) =>
  first === last ? pad2(first) : `${pad2(first)} – ${pad2(last)}`

/**
 * Only the first and the last place are printed, so the result is true only for a phase whose
 * stages lie next to each other, as `normalizeLoop` leaves them. Ids that match no stage are
 * skipped, and a phase without any match gives "No stages".
 */
export function phaseSpan({ stageIds }: LoopPhase, stages: Stages): string {
  const numbers = stages.flatMap(({ id }, index) => (stageIds.includes(id) ? [index + 1] : []))
  const first = numbers[0]
  const last = numbers.at(-1)
  if (first === undefined || last === undefined) return 'No stages'
  return `${first === last ? 'Stage' : 'Stages'} ${span(first, last)}`
}

/** "02, 05 and 07 – 10" */
export function numberRanges(numbers: readonly number[]): string {
  // Builds [first, last] pairs from the sorted numbers: 10, 2, 5, 9, 8 become [2, 2], [5, 5] and
  // [8, 10], which read "02, 05 and 08 – 10".
  const ranges: [number, number][] = []
  for (const number of numbers.toSorted((a, b) => a - b)) {
    const range = ranges.at(-1)
    // The comparison is `<=` so that a repeated number falls into the open range too. Assigning to
    // `range[1]` extends the pair that is already in `ranges`.
    if (range && number <= range[1] + 1) range[1] = number
    else ranges.push([number, number])
  }
  return listWords(ranges.map(range => span(...range)))
}

/** A row of the list that explains a loop. */
interface LoopRule {
  /**
   * Not unique within a list: `loopRules` gives one "Return path" row for each phase that returns,
   * and likewise for "Continue".
   */
  key: string
  value: string
}

function iterationRules(stages: Stages, loop: TemplateLoop): LoopRule[] {
  const firstOnly = firstOnlyStages(stages, loop)
  if (!firstOnly.length) {
    return [
      { key: 'Every iteration', value: 'Every stage runs again: nothing stays approved between iterations.' },
    ]
  }
  return [
    { key: 'First iteration only', value: firstOnlyRule(stages, firstOnly) },
    { key: 'Every iteration', value: repeatedRule(stages, firstOnly) },
  ]
}

/**
 * Expects at least one stage, which `iterationRules` makes sure of before it calls.
 */
function firstOnlyRule(stages: Stages, firstOnly: Stages) {
  const labels = listWords(firstOnly.map(({ id }) => stageLabel(stages, id)))
  const outputs = firstOnly.map(stage => stage.artifactName.trim()).filter(Boolean)
  const subject = outputs.length ? `${labels} — ${listWords(outputs)}` : labels
  // The verb agrees with what stands right before it. Two stages with a single named output
  // between them read "stays", and the number of stages counts only when no output has a name.
  const subjectCount = outputs.length || firstOnly.length
  return `${subject} ${subjectCount === 1 ? 'stays' : 'stay'} approved in later iterations.`
}

/** Stages that write documents are named, the others only numbered: "02 · Features and stages 05 – 10 run again." */
function repeatedRule(stages: Stages, firstOnly: Stages) {
  // Stages are compared as objects, not by id. This works because `firstOnly` was filtered from
  // this same array; copies of the stages would all seem to be repeated.
  const repeated = stages.filter(stage => !firstOnly.includes(stage))
  if (!repeated.length) return 'No stage runs again after the first iteration.'

  const subjects = repeated.filter(isDocumentStage).map(({ id }) => stageLabel(stages, id))
  const otherNumbers = repeated
    .filter(stage => !isDocumentStage(stage))
    .map(stage => stages.indexOf(stage) + 1)
  if (otherNumbers.length) {
    // The numbers go in as one last subject, so `listWords` puts "and" before them. The lower-case
    // word suits that place, and `capitalized` corrects it when no document comes first and the
    // sentence begins with "stages 06 – 10".
    subjects.push(`${otherNumbers.length === 1 ? 'stage' : 'stages'} ${numberRanges(otherNumbers)}`)
  }
  // The verb follows the number of stages, not of subjects: "Stages 06 – 10" is one subject but
  // needs "run".
  return `${capitalized(listWords(subjects))} ${repeated.length === 1 ? 'runs' : 'run'} again.`
}

/** Everything that the loop does beyond running its stages in order. */
export const loopRules = (stages: Stages, loop: TemplateLoop): LoopRule[] => [
  { key: 'Re-entry', value: reentryRule(stages, loop) },
  ...loop.phases
    .filter(phase => phase.onFailure.action === 'return')
    .map(phase => ({ key: 'Return path', value: returnRule(stages, phase) })),
  ...loop.phases
    .filter(phase => phase.onFailure.action === 'continue' && phase.stageIds.length)
    .map(phase => ({ key: 'Continue', value: continueRule(stages, loop, phase) })),
  ...iterationRules(stages, loop),
  {
    key: 'Maintain',
    value: `Collects feedback, incidents and new feature requests into ${stageLabel(stages, backlogStageId(loop, stages))} for the next loop.`,
  },
]

const lastStageName = (stages: Stages) => stages.at(-1)?.name.trim() || 'the last stage'

/**
 * The number of stages is also the number of the last one, so ten stages give "after 10 · …".
 * Without stages there is nothing to number, hence the general wording.
 */
function startMoment(stages: Stages, loop: TemplateLoop): string {
  if (loop.trigger === 'manual') return 'when you start it'
  if (!stages.length) return 'after the last stage ships'
  return `after ${pad2(stages.length)} · ${lastStageName(stages)} ships`
}

function reentryRule(stages: Stages, loop: TemplateLoop): string {
  const when = startMoment(stages, loop)
  const reentry = stageLabel(stages, loop.reentryStageId)
  const startId = iterationStartId(loop, stages)
  // The check for "—" has to come before the one for null. A re-entry stage that doesn't exist
  // also makes `iterationStartId` return null, and the sentence would then blame stages that run
  // in the first iteration only.
  if (startId === loop.reentryStageId || reentry === '—') {
    return `Iteration N+1 starts at ${reentry} with the backlog collected by Maintain, ${when}.`
  }
  if (startId === null) {
    return `Iteration N+1 re-enters at ${reentry}, ${when}, but every stage from there runs in the first iteration only.`
  }
  // Here the start lies after the re-entry stage, because the stages between are left out. With
  // re-entry at 01 and only 01 left out of those two, the iteration starts at 02.
  return `Iteration N+1 starts at ${stageLabel(stages, startId)} with the backlog collected by Maintain, ${when}, and waits for you there: ${reentry} runs in the first iteration only.`
}

/**
 * A phase is known by its last stage, or by its own name when it has no stages. A rule without a
 * return stage reads "back to —", and one without a number of attempts shows the default.
 */
function returnRule(stages: Stages, { name, stageIds, onFailure }: LoopPhase) {
  const from = stageIds.length ? stageLabel(stages, stageIds.at(-1)) : name
  const attempts = onFailure.maxAttempts ?? PHASE_DEFAULT_ATTEMPTS
  return `${from} fails its checks → back to ${stageLabel(stages, onFailure.returnToStageId)}, up to ${counted(attempts, 'attempt')}.`
}

/**
 * `loopRules` passes only phases that have stages, so there is a last one to name. After the last
 * phase, or before one with a blank name, the text falls back to "the next phase".
 */
function continueRule(stages: Stages, loop: TemplateLoop, phase: LoopPhase) {
  const next = nextPhaseOf(loop, phase.id)?.name.trim() || 'the next phase'
  return `${stageLabel(stages, phase.stageIds.at(-1))} goes on to ${next} when every failed check is a warning (low or info); anything worse pauses for review.`
}

/** The loop in four counts. Its own phases are followed by Maintain, which closes every loop. */
export const loopMeta = (stages: Stages, loop: TemplateLoop) => [
  counted(loop.phases.length + 1, 'phase'),
  counted(stages.length, 'stage'),
  counted(approvalCountOfPhases(stages, loop), 'approval gate'),
  counted(returnPathCount(loop), 'return path'),
]

export function triggerLabel(trigger: LoopTrigger, stages: Stages): string {
  if (trigger === 'manual') return 'By hand — Start next iteration'
  return stages.length
    ? `On ${pad2(stages.length)} · ${lastStageName(stages)} approval`
    : 'On the last stage’s approval'
}

/** The order in which the editor offers what can follow a phase's failure. */
export const FAILURE_ORDER = ['return', 'pause', 'continue'] as const

/**
 * Each note is a function so that all can be called alike, though only the one for "return" uses
 * its argument. The `Record` type demands an entry for each action, while `FAILURE_ORDER` would
 * compile without a new one.
 */
export const FAILURE_META: Record<
  FailureRule['action'],
  { title: string; note: (returnTo: string) => string }
> = {
  return: { title: 'Return to a stage', note: returnTo => `Re-runs ${returnTo} with the findings attached` },
  pause: {
    title: 'Pause for review',
    note: () => 'The owner decides in the pipeline before anything re-runs',
  },
  continue: {
    title: 'Continue to the next phase',
    note: () => 'Only when every failed check is a warning',
  },
}

/**
 * The name of the next phase matters only for "continue". A missing or blank name leaves the
 * general title.
 */
export function failureTitle(action: FailureRule['action'], nextPhaseName?: string | null): string {
  const next = nextPhaseName?.trim()
  return action === 'continue' && next ? `Continue to ${next}` : FAILURE_META[action].title
}
