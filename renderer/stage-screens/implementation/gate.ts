/** The gate card of stage 06: what the stage waits for, or what the agent does at the moment. */
import { LoaderCircle, Lock, MessageSquare, Pause, ShieldAlert, ShieldCheck } from 'lucide-react'
import type { PhaseView, Stage06View } from '../../../main/stages/build/phases/records'
import { counted, pad2, uncapitalized } from '../../ui/format'
import type { GateCardProps } from '../../ui/kit'
import { approvalNote, type GateContext, leadOn, unlockedPhrase } from '../common'
import {
  countDone,
  currentPhase,
  isCutShort,
  mergedThing,
  nextTaskIn,
  phaseNumbered,
  phaseTitle,
  taskAt,
} from './words'

interface GateContext06 extends Pick<GateContext, 'next' | 'approver' | 'lacks'> {
  /** The agent, as "Claude Code". */
  product: string
}

/**
 * These three presets are spread into the cards below. `as const` keeps `tone` at its literal
 * type, which a plain object would widen to string.
 */
const AT_WORK = { icon: LoaderCircle, spin: true } as const
const YOUR_TURN = { tone: 'warning', icon: MessageSquare } as const
const STOPPED = { tone: 'warning', icon: Pause } as const

/** Null when there is nothing to say: the card isn’t shown then. */
export const gateOf = (state: Stage06View, context: GateContext06): GateCardProps | null =>
  conversationCard(state, context) ?? workCard(state, context) ?? standingCard(state, context)

/** While the agent replies, or waits for the user’s words on a task. */
function conversationCard(state: Stage06View, { product }: GateContext06): GateCardProps | null {
  // A reply comes before a waiting task: while the agent talks, the card tells of the reply even
  // if `waiting` is set.
  const { working, waiting } = state
  if (working?.talking) {
    const about = taskAt(state, working)
    return {
      ...AT_WORK,
      title: about ? `${product} is replying about ${about.label}` : `${product} is replying`,
      description: working.activity || 'Reading your message…',
    }
  }
  // Without a task to wait for, null lets `gateOf` go on to `workCard`.
  const task = taskAt(state, waiting)
  if (!task) return null
  if (waiting?.reason === 'question') {
    // With `stopAfterTask` on, the run halts again after this task, so the card doesn't promise
    // the next ones.
    const onward = state.options.stopAfterTask ? '' : ' and then the next tasks'
    return {
      ...YOUR_TURN,
      title: `${task.label} · ${product} has a question`,
      description: `Answer it below the task’s output: the agent goes on with ${task.label}${onward}.`,
    }
  }

  // Whatever waits for a reason other than a question ends up here. The `!` relies on `taskAt`
  // finding no task where `waiting` is null.
  const nextTask = nextTaskIn(phaseNumbered(state, waiting!.phase))
  const pullRequest = currentPhase(state)?.pullRequest
  const reviewed = pullRequest ? `PR #${pullRequest.number}` : 'the phase'
  // With VASK-24 next in the phase, the card ends in "Continue starts VASK-24."; after the last
  // task it names the pull request, or "the phase" where there is none.
  const onward = nextTask ? `starts ${nextTask.label}` : `gets ${reviewed} ready for review`
  return {
    ...YOUR_TURN,
    title: `${task.label} finished · your turn`,
    description: `Ask, comment or request changes before the agent moves on. Continue ${onward}.`,
  }
}

/** While the agent fixes something, or Plovin itself works on the branch. Building has its card under the phase’s status. */
function workCard(state: Stage06View, { product }: GateContext06): GateCardProps | null {
  const { working, phase, fix, base } = state
  if (!working) return null
  const activity = working.activity || 'Working…'
  // Tested before `fixing`, so that work on a returned stage is told as fixing the findings,
  // whatever else `working` says.
  if (phase === 'returned') {
    return { ...AT_WORK, title: `${product} is fixing the findings`, description: activity }
  }
  if (working.fixing) {
    // A count of 0 is falsy and is filtered out below. Two conflicts and one failing check are
    // joined with "and"; one kind alone stands without it.
    const problems = fix && [
      fix.conflicts.length && `${counted(fix.conflicts.length, 'conflict')} with ${base}`,
      fix.failing.length && `${counted(fix.failing.length, 'failing check')}`,
    ]
    // `||` covers two cases: no `fix` yet, and a `fix` with both lists empty, whose joined text is
    // ''. The second reads "Merging main in" where the base is main.
    const fixed = problems?.filter(Boolean).join(' and ') || `Merging ${base} in`
    return {
      ...AT_WORK,
      title: `${product} is fixing ${mergedThing(currentPhase(state))}`,
      description: fix
        ? `${fixed}. Plovin commits and pushes the fix, then watches CI again.`
        : working.activity || 'Preparing the fix…',
    }
  }
  // Null here leaves planning and building to `buildingCard`, which `standingCard` picks. What
  // gets past this line is told as Plovin's own work on the branch.
  if (working.planning || (working.task && phase !== 'review')) return null
  return {
    ...AT_WORK,
    title: activity,
    description: 'Plovin is updating the checkout and the pull request; this takes a few seconds.',
  }
}

/** What the stage’s status means for the user, when nothing else goes on. */
function standingCard(state: Stage06View, context: GateContext06): GateCardProps | null {
  const { phase, phases, base, unplanned, working, elsewhere } = state
  const current = currentPhase(state)
  switch (phase) {
    case 'approved':
      return approvedCard(state, context)
    case 'not_started': {
      // A new iteration without a plan has nothing to start, so this comes before the invitation
      // to build.
      if (unplanned) return unplannedCard(unplanned)
      return {
        icon: ShieldCheck,
        title: 'Build the MVP, phase by phase',
        description: `Each phase ends with a PR you review. ${whatStartsNext(context)} once ${everyPhaseIs(phases)} merged into ${base}.`,
      }
    }
    case 'review':
      // In review, an invitation to approve would be wrong while somebody works here or on another
      // computer, so there is no card.
      if (!current || working || elsewhere) return null
      // A review that was cut short gets the card of a build, which tells how to go on, in place
      // of one that speaks of approval.
      if (isCutShort(state)) return buildingCard(state, current, context)
      return reviewCard(state, current, context)
    case 'building':
      return current && buildingCard(state, current, context)
    default:
      return null
  }
}

function approvedCard(
  { stage, phases, base }: Stage06View,
  { next, approver }: GateContext06,
): GateCardProps | null {
  // Both must hold: nobody is recorded as the approver, and the gate doesn't ask for one.
  // Otherwise the note names `approver`.
  const isAutomatic = !stage.gate.approvedBy && stage.gateMode !== 'approval'
  const note = approvalNote(stage, isAutomatic ? 'the automatic gate' : approver)
  if (!note) return null

  const sentences = [`${note}.`]
  // Three phases give "All 3 phases are merged into main."; one has its own sentence below, and
  // none adds nothing.
  if (phases.length > 1) sentences.push(`All ${phases.length} phases are merged into ${base}.`)
  if (phases.length === 1) sentences.push(`The phase is merged into ${base}.`)
  sentences.push(unlockedPhrase(next))
  return {
    icon: ShieldCheck,
    title: `Stage ${pad2(stage.number)} approved`,
    description: sentences.filter(Boolean).join(' '),
  }
}

function unplannedCard({ iteration, plan }: NonNullable<Stage06View['unplanned']>): GateCardProps {
  return {
    icon: Lock,
    title: `Iteration ${iteration} has no build plan yet`,
    description: plan
      ? `The phases of ${plan.artifactName} from iteration ${plan.fromIteration ?? iteration - 1} are already built. Plan this iteration at stage ${pad2(plan.number)} first.`
      : 'What the earlier stages describe is already built. Run one of them again for this iteration first.',
  }
}

function reviewCard(
  { phases, base, report }: Stage06View,
  current: PhaseView,
  context: GateContext06,
): GateCardProps {
  const { next, product } = context
  // When the current phase is merged while the stage is in review, just the approval of the stage
  // itself is left.
  if (current.status === 'merged') {
    const unlocked = next ? `stage ${pad2(next.number)}` : 'the end of the pipeline'
    return {
      icon: ShieldCheck,
      title: 'Every phase is merged',
      description: `Approve the stage to unlock ${unlocked}.`,
    }
  }
  // Problems go before the "ready" card, as approving would promise a merge that can't happen yet.
  if (report?.problems.length) {
    return {
      tone: 'danger',
      icon: ShieldAlert,
      title: `PR #${report.number} can’t be merged yet`,
      description: `${report.problems.join(' · ')}. Open the report to fix it with ${product} or re-run CI.`,
    }
  }

  const { pullRequest, tasks, checks } = current
  // The facts are joined into one sentence, so the checks' summary loses its capital and its full
  // stop: "All passed." becomes "all passed". Checks with state `none` are left out unless they
  // are `unread`.
  const facts = [
    pullRequest ? `PR #${pullRequest.number}` : 'The phase branch',
    counted(countDone(tasks), 'task'),
    checks && (checks.unread || checks.state !== 'none') && uncapitalized(checks.summary.replace(/\.$/, '')),
  ]
  // Looks for a later phase that isn't merged. With phase 2 in review and 3 pending, "phase 3
  // comes next"; without such a phase, the next stage or the end of the pipeline is named.
  const nextPhase = phases.find(({ number, status }) => number > current.number && status !== 'merged')
  const onward = nextPhase ? `phase ${nextPhase.number} comes next` : `${whatStartsNext(context, 'the')} next`
  return {
    icon: ShieldCheck,
    title: `${phaseTitle(current)} ready for review`,
    description: `${facts.filter(Boolean).join(' · ')}. Approving merges it into ${base}; ${onward}.`,
  }
}

function buildingCard(state: Stage06View, current: PhaseView, context: GateContext06): GateCardProps {
  const { phases, base, working, elsewhere, error, interrupted, pausing } = state
  const isAtWork = Boolean(working || elsewhere)
  // A pending phase is offered for a start before `error` and `interrupted` are looked at: it has
  // no task yet to resume.
  if (current.status === 'pending' && !isAtWork) {
    // Takes the last merged phase before this one in list order: on phase 3, with 1 and 2 merged,
    // it names phase 2.
    const mergedPhase = phases.findLast(
      ({ number, status }) => number < current.number && status === 'merged',
    )
    const merged = mergedPhase ? `Phase ${mergedPhase.number} is merged into ${base}. ` : ''
    return {
      icon: Pause,
      title: `${phaseTitle(current)} ready to start`,
      description: `${merged}Start phase ${current.number} when you’re ready — ${context.product} writes its VASK tasks, then builds them.`,
    }
  }

  // Counts places in the list, not phase numbers: phase 4, first of two, is "Phase 1 of 2".
  // `indexOf` compares by identity, so `current` has to be the very object from `phases`; a copy
  // would give "Phase 0".
  const position = `Phase ${phases.indexOf(current) + 1} of ${phases.length}`
  const whenMerged = `once ${everyPhaseIs(phases)} merged into ${base}.`
  // An error outranks `interrupted` and the plain pause, since it needs a decision on the task:
  // retry or skip.
  if (!isAtWork && error) {
    return {
      ...STOPPED,
      title: `${position} stopped`,
      description: `${context.product} stopped on a task. ${leadOn(context.lacks, 'Retry it or skip it below')}; the phase goes on from there.`,
    }
  }
  if (!isAtWork) {
    return {
      ...STOPPED,
      title: `${position} ${interrupted ? 'interrupted' : 'paused'}`,
      description: `${leadOn(context.lacks, 'Resume to continue with the next task')}. Each phase ends with a PR you review; ${whatStartsNext(context, 'the')} ${whenMerged}`,
    }
  }
  // Somebody is at work from here on, perhaps on another computer. `working` is null then, and the
  // title falls back to "in progress".
  return {
    ...AT_WORK,
    title: `${position} ${working?.planning ? 'being planned' : 'in progress'}`,
    description: pausing
      ? 'Pausing once the current task is committed.'
      : `Each phase ends with a PR you review. ${whatStartsNext(context)} ${whenMerged}`,
  }
}

/** "Testing (stage 07) starts", or "The pipeline completes". */
const whatStartsNext = ({ next }: Pick<GateContext06, 'next'>, article: 'The' | 'the' = 'The') =>
  next ? `${next.name} (stage ${pad2(next.number)}) starts` : `${article} pipeline completes`

/** "all 3 phases are": the sentence goes on with "merged". */
const everyPhaseIs = ({ length }: readonly PhaseView[]) => {
  // The verb belongs to the phrase because it changes with the number: "all 3 phases are", "the
  // phase is". An empty list, as before any phase is known, gives "every phase is".
  if (length > 1) return `all ${length} phases are`
  if (length) return 'the phase is'
  return 'every phase is'
}
