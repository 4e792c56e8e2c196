/** What the gate of stage 06 waits for, or what the agent is at. */
import { LoaderCircle, Lock, MessageSquare, Pause, ShieldAlert, ShieldCheck } from 'lucide-react'
import type { PhaseView, Stage06View } from '../../../main/stages/build/phases/records'
import { counted, pad2, uncapitalized } from '../../ui/format'
import type { GateCardProps } from '../../ui/kit'
import { approvalNote, type GateContext, unlockedPhrase } from '../common'
import {
  countDone,
  currentPhase,
  isCutShort,
  nextTaskIn,
  phaseNumbered,
  phaseTitle,
  requestOf,
  taskAt,
} from './words'

interface GateContext06 extends Pick<GateContext, 'next' | 'approver'> {
  /** The agent, as "Claude Code". */
  product: string
}

const AT_WORK = { icon: LoaderCircle, spin: true } as const
const YOUR_TURN = { tone: 'warning', icon: MessageSquare } as const
const STOPPED = { tone: 'warning', icon: Pause } as const

/** Null: there is nothing to say. */
export const gateOf = (state: Stage06View, context: GateContext06): GateCardProps | null =>
  talkOf(state, context) ?? workOf(state, context) ?? standingOf(state, context)

function talkOf(state: Stage06View, { product }: GateContext06): GateCardProps | null {
  const { working, waiting } = state
  if (working?.talking) {
    const about = taskAt(state, working)
    return {
      ...AT_WORK,
      title: `${product} is replying${about ? ` about ${about.label}` : ''}`,
      description: working.activity || 'Reading your message…',
    }
  }
  const task = taskAt(state, waiting)
  if (!task) return null
  if (waiting?.reason === 'question') {
    const onward = state.options.stopAfterTask ? '' : ' and then the next tasks'
    return {
      ...YOUR_TURN,
      title: `${task.label} · ${product} has a question`,
      description: `Answer it below the task’s output: the agent goes on with ${task.label}${onward}.`,
    }
  }
  const next = nextTaskIn(phaseNumbered(state, waiting!.phase))
  const request = currentPhase(state)?.pullRequest
  const onward = next
    ? `starts ${next.label}`
    : `gets ${request ? `PR #${request.number}` : 'the phase'} ready for review`
  return {
    ...YOUR_TURN,
    title: `${task.label} finished · your turn`,
    description: `Ask, comment or request changes before the agent moves on. Continue ${onward}.`,
  }
}

function workOf(state: Stage06View, { product }: GateContext06): GateCardProps | null {
  const { working, phase, fix, base } = state
  if (!working) return null
  const activity = working.activity || 'Working…'
  if (phase === 'returned') {
    return { ...AT_WORK, title: `${product} is fixing the findings`, description: activity }
  }
  if (working.fixing) {
    const parts = fix && [
      fix.conflicts.length && `${counted(fix.conflicts.length, 'conflict')} with ${base}`,
      fix.failing.length && `${counted(fix.failing.length, 'failing check')}`,
    ]
    const what = parts?.filter(Boolean).join(' and ') || `Merging ${base} in`
    return {
      ...AT_WORK,
      title: `${product} is fixing ${requestOf(currentPhase(state))}`,
      description: fix
        ? `${what}. Plovin commits and pushes the fix, then watches CI again.`
        : working.activity || 'Preparing the fix…',
    }
  }
  if (working.planning || (working.task && phase !== 'review')) return null
  return {
    ...AT_WORK,
    title: activity,
    description: 'Plovin is updating the checkout and the pull request; this takes a few seconds.',
  }
}

function standingOf(state: Stage06View, context: GateContext06): GateCardProps | null {
  const { stage, phase, phases, base, unplanned, working, elsewhere } = state
  const { next, approver } = context
  const current = currentPhase(state)
  switch (phase) {
    case 'approved': {
      const byItself = !stage.gate.approvedBy && stage.gateMode !== 'approval'
      const note = approvalNote(stage, byItself ? 'the automatic gate' : approver)
      if (!note) return null
      const merged =
        phases.length > 1 ? `All ${phases.length} phases are` : phases.length ? 'The phase is' : null
      return {
        icon: ShieldCheck,
        title: `Stage ${pad2(stage.number)} approved`,
        description: [`${note}.`, merged && `${merged} merged into ${base}.`, unlockedPhrase(next)]
          .filter(Boolean)
          .join(' '),
      }
    }
    case 'not_started': {
      if (unplanned) return unplannedCard(unplanned)
      return {
        icon: ShieldCheck,
        title: 'Build the MVP, phase by phase',
        description: `Each phase ends with a PR you review. ${unlocks(context)} once ${every(phases)} merged into ${base}.`,
      }
    }
    case 'review':
      if (!current || working || elsewhere) return null
      return (isCutShort(state) ? buildingCard : reviewCard)(state, current, context)
    case 'building':
      return current && buildingCard(state, current, context)
    default:
      return null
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
  if (current.status === 'merged') {
    return {
      icon: ShieldCheck,
      title: 'Every phase is merged',
      description: `Approve the stage to unlock ${next ? `stage ${pad2(next.number)}` : 'the end of the pipeline'}.`,
    }
  }
  if (report?.problems.length) {
    return {
      tone: 'danger',
      icon: ShieldAlert,
      title: `PR #${report.number} can’t be merged yet`,
      description: `${report.problems.join(' · ')}. Open the report to fix it with ${product} or re-run CI.`,
    }
  }
  const { pullRequest, tasks, checks } = current
  const facts = [
    pullRequest ? `PR #${pullRequest.number}` : 'The phase branch',
    counted(countDone(tasks), 'task'),
    checks && (checks.unread || checks.state !== 'none') && uncapitalized(checks.summary.replace(/\.$/, '')),
  ]
  const later = phases.find(({ number, status }) => number > current.number && status !== 'merged')
  const then = later ? `phase ${later.number} comes next` : `${unlocks(context, 'the')} next`
  return {
    icon: ShieldCheck,
    title: `${phaseTitle(current)} ready for review`,
    description: `${facts.filter(Boolean).join(' · ')}. Approving merges it into ${base}; ${then}.`,
  }
}

function buildingCard(state: Stage06View, current: PhaseView, context: GateContext06): GateCardProps {
  const { phases, base, working, elsewhere, error, interrupted, pausing } = state
  const atWork = Boolean(working || elsewhere)
  if (current.status === 'pending' && !atWork) {
    const before = phases.findLast(({ number, status }) => number < current.number && status === 'merged')
    const merged = before ? `Phase ${before.number} is merged into ${base}. ` : ''
    return {
      icon: Pause,
      title: `${phaseTitle(current)} ready to start`,
      description: `${merged}Start phase ${current.number} when you’re ready — ${context.product} writes its VASK tasks, then builds them.`,
    }
  }
  const title = (standing: string) => `Phase ${phases.indexOf(current) + 1} of ${phases.length} ${standing}`
  const whenMerged = `once ${every(phases)} merged into ${base}.`
  if (!atWork && error) {
    return {
      ...STOPPED,
      title: title('stopped'),
      description: `${context.product} stopped on a task. Retry it or skip it below; the phase goes on from there.`,
    }
  }
  if (!atWork) {
    return {
      ...STOPPED,
      title: title(interrupted ? 'interrupted' : 'paused'),
      description: `Resume to continue with the next task. Each phase ends with a PR you review; ${unlocks(context, 'the')} ${whenMerged}`,
    }
  }
  return {
    ...AT_WORK,
    title: title(working?.planning ? 'being planned' : 'in progress'),
    description: pausing
      ? 'Pausing once the current task is committed.'
      : `Each phase ends with a PR you review. ${unlocks(context)} ${whenMerged}`,
  }
}

const unlocks = ({ next }: Pick<GateContext06, 'next'>, the = 'The') =>
  next ? `${next.name} (stage ${pad2(next.number)}) starts` : `${the} pipeline completes`

const every = ({ length }: readonly PhaseView[]) => {
  if (length > 1) return `all ${length} phases are`
  if (length) return 'the phase is'
  return 'every phase is'
}
