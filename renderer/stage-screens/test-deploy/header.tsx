/** The head of stage 08: what is deployed with which tools, how long it takes, and how it ended. */
import {
  BadgeCheck,
  CircleCheck,
  CirclePause,
  Clock,
  Container,
  FileInput,
  GitMerge,
  Hash,
  LoaderCircle,
  OctagonAlert,
  ShieldCheck,
} from 'lucide-react'
import type { ReactNode } from 'react'
import type { Stage08View } from '../../../main/stages/test-deploy/records'
import { useMemberName } from '../../projects/pipeline/stages/members'
import { gateText } from '../../projects/pipeline/stages/rules'
import { duration } from '../../ui/format'
import { Badge, GateCard, type GateCardProps, type HeaderItem, StageRunHeader, StalePill } from '../../ui/kit'
import { Ago, approvalNote, Elapsed, fixingGate, gateName, TurnBadge, useStageAgent } from '../common'
import { nextStepText } from './words'

/**
 * Builds the head of the stage from one Stage08View: a badge, a row of facts and at most one gate
 * card. Header08 looks for the card in a fixed order, a fix in progress first, then other work of
 * the agent, then the outcome, and each source answers null to pass the question on. The fix gate
 * also decides the badge, so the two agree. The facts come from metaOf, with the approval added
 * last.
 */
const OUTCOME_ICON = { success: CircleCheck, warning: CirclePause, danger: OctagonAlert }

export function Header08({ state }: { state: Stage08View }) {
  const { stage } = state
  // The hook runs on every render, as React requires, even when nobody has approved yet; its
  // answer then goes unused and the gate's name takes its place.
  const member = useMemberName(stage.gate.approvedBy)
  const approver = stage.gate.approvedBy ? member : gateName(stage)
  const agent = useStageAgent()
  const autoFixGate = fixingGate(state, agent.name)
  // The order matters: a running diagnosis or request can stand beside the outcome of a
  // deployment, and putting the outcome first would hide that the agent is at work.
  const gate = autoFixGate ?? agentGate(state, agent.name) ?? outcomeGate(state, agent.product)
  return (
    <StageRunHeader
      number={stage.number}
      title={stage.name}
      badge={
        <>
          <StatusBadge state={state} isBeingFixed={autoFixGate !== null} />
          {stage.stale && <StalePill />}
        </>
      }
      meta={[...metaOf(state), approvedMeta(stage, approver)]}
      gate={gate && <GateCard {...gate} />}
    />
  )
}

function StatusBadge({ state, isBeingFixed }: { state: Stage08View; isBeingFixed: boolean }) {
  // Being fixed comes before the live check, so an early preview under repair isn't announced as
  // live. Everything else is left to TurnBadge.
  if (isBeingFixed) return <Badge variant="running" label="Being fixed" />
  if (state.early && state.phase === 'live') return <Badge variant="done" label="Preview is live" />
  return <TurnBadge view={state} />
}

/** Tells that an agent works on what the user has asked of it. Null: none does. */
function agentGate({ diagnosis, agent }: Stage08View, agentName: string): GateCardProps | null {
  const isLooking = diagnosis?.status === 'running'
  if (!isLooking && !agent.working) return null
  return {
    icon: LoaderCircle,
    spin: true,
    tone: 'accent',
    title: isLooking ? `${agentName} is looking for the cause` : `${agentName} is working on your request`,
    description: 'You don’t have to do anything.',
  }
}

/** How the deployment has ended, and what to do next. Null: there is nothing to tell. */
function outcomeGate(state: Stage08View, product: string): GateCardProps | null {
  const { outcome } = state
  if (!outcome) return null
  const { tone, title, body } = outcome
  // Either part may be empty; filtering before the join keeps a stray space out of the
  // description.
  const description = [body, nextStepText(state, product)].filter(Boolean).join(' ')
  return { icon: OUTCOME_ICON[tone], tone, title, description }
}

function metaOf(state: Stage08View): HeaderItem[] {
  const { deployment, run, early, input, tools } = state
  const neededTools = tools.filter(({ optional }) => !optional).map(({ name }) => name)
  const optionalTools = tools.filter(({ optional }) => optional).map(({ name }) => name)
  const previewedPhase = deployment?.phase
  const time = timeOf(state)
  // Conditions that fail leave false or null in the list, to be filtered out at the end. An early
  // preview of phase 2 shows its phase but no run number, while outside early mode both can
  // appear.
  const items: (HeaderItem | false | null)[] = [
    previewedPhase != null && {
      icon: GitMerge,
      label: `Phase ${previewedPhase.number} · ${previewedPhase.name}`,
      title: 'A merged phase of the implementation stage (its merge commit)',
    },
    run !== null && !(early && previewedPhase) && { icon: Hash, label: `Run #${run.number}` },
    neededTools.length > 0 && {
      icon: Container,
      label: neededTools.join(' · '),
      title: optionalTools.length
        ? `Plus ${optionalTools.join(', ')} for the smoke test, when installed`
        : undefined,
    },
    input && {
      icon: FileInput,
      label: `Input: ${input.name} (${input.approved ? 'approved' : 'not approved'})`,
    },
    time != null && { icon: Clock, label: time },
  ]
  return items.filter(item => !!item)
}

/** How long the deployment has been running or waiting, or when it ended. Null: there is none, or its times aren’t known. */
function timeOf({ phase, working, run, deployment }: Stage08View): ReactNode {
  // A phase of running isn't enough: once the run has a finish time and nobody works on it,
  // control falls through to the result below.
  if (phase === 'running' && (working || !run?.finishedAt)) {
    const since = working?.since ?? run?.startedAt
    if (!since) return null
    return (
      <>
        {working?.activity || 'Running'} · <Elapsed since={since} />
      </>
    )
  }
  if (!deployment) return null
  const { result, finishedAt, createdAt } = deployment
  // Both a finish time and one of these two results are needed; any other deployment shows a time
  // only while the phase is waiting, counted from its creation.
  if (finishedAt && (result === 'failed' || result === 'succeeded')) {
    return (
      <>
        {result === 'failed' ? 'Failed' : 'Passed'} <Ago at={finishedAt} />
        {run?.durationMs ? ` · ${duration(run.durationMs)}` : null}
      </>
    )
  }
  if (phase !== 'waiting') return null
  return (
    <>
      Waiting since <Ago at={createdAt} />
    </>
  )
}

/** Who has approved the stage, or before that, who may. */
function approvedMeta(stage: Stage08View['stage'], approver: string | null): HeaderItem {
  const note = approvalNote(stage, approver)
  return note ? { icon: BadgeCheck, label: note } : { icon: ShieldCheck, label: `Gate: ${gateText(stage)}` }
}
