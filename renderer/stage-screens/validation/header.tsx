/** The head of stage 09: which run this is and where it looks, its four figures, and what the approval waits for. */
import {
  BadgeCheck,
  CircleCheck,
  CircleX,
  Clock,
  Globe,
  LoaderCircle,
  Lock,
  OctagonAlert,
  Pause,
  Repeat,
  ShieldCheck,
  Sparkles,
  Timer,
  TriangleAlert,
} from 'lucide-react'
import type { Stage } from '../../../main/session/records'
import type { Stage09View } from '../../../main/stages/validation/records'
import { formatElapsed, pad2 } from '../../ui/format'
import { Badge, type GateCardProps, type HeaderItem } from '../../ui/kit'
import { Ago, Elapsed, fixingGate, isBeingFixed, StageHead, unlockedPhrase } from '../common'
import styles from './stage09-screen.module.css'
import { hasNothingToShow, ignoredCount, wasCanceled } from './words'

export function Header09({ state }: { state: Stage09View }) {
  const { agent, target, planFrom, run } = state
  const shown = run !== null && !hasNothingToShow(state)
  return (
    <StageHead
      view={{ ...state, run: shown ? run : null, costUsd: 0 }}
      words={{ stopped: 'Canceled' }}
      badge={isBeingFixed(state) && <Badge variant="running" label="Being fixed" />}
      namesBranch
      facts={() => [
        { icon: Sparkles, label: `Playwright + ${agent.name}` },
        target.host !== null && { icon: Globe, label: `Target: ${target.host}` },
        shown && planFrom !== null && { icon: Repeat, label: `Plan from run #${planFrom}` },
        shown && timeOf(state),
      ]}
      gate={({ next, canApprove, agentName }) =>
        fixingGate(state, agentName) ?? gateOf(state, next, canApprove)
      }
    >
      {!hasNothingToShow(state) && <Figures state={state} />}
    </StageHead>
  )
}

function timeOf({ phase, run }: Stage09View): HeaderItem | null {
  if (phase === 'running' && !run?.finishedAt) {
    if (!run?.startedAt) return null
    const label = (
      <>
        Elapsed <Elapsed since={run.startedAt} />
      </>
    )
    return { icon: Timer, label }
  }
  if (!run?.finishedAt) return null
  const label = (
    <>
      Finished <Ago at={run.finishedAt} />
      {run.durationMs ? ` · ${formatElapsed(run.durationMs)}` : null}
    </>
  )
  return { icon: Clock, label }
}

/** What the approval waits for, or has led to. */
export function gateOf(state: Stage09View, next: Stage | null, canApprove: boolean): GateCardProps {
  const { phase, featuresDoc, target, working, upstream, elsewhere } = state
  const unlocks = next ? `Approving unlocks stage ${pad2(next.number)}.` : 'Approving completes the pipeline.'
  const ignored = ignoredCount(state)
  switch (phase) {
    case 'ready':
      if (!canApprove) {
        return {
          icon: ShieldCheck,
          tone: 'accent',
          title: 'Waiting for a builder’s approval',
          description: `Validation-report.md is ready. A product builder or an admin approves it; comment on the report to weigh in. ${unlocks}`,
        }
      }
      return {
        icon: CircleCheck,
        tone: 'success',
        title: 'Ready for your approval',
        description: ignored
          ? `Every ${featuresDoc} requirement is verified or ignored (${ignored}): the approval keeps each note. ${unlocks}`
          : `Validation-report.md confirms every ${featuresDoc} requirement against the test environment. ${unlocks}`,
      }
    case 'review':
      return {
        icon: OctagonAlert,
        tone: 'danger',
        title: 'Not ready for approval',
        description: state.gateReasons.join(' '),
      }
    case 'running':
      return {
        icon: LoaderCircle,
        spin: true,
        tone: 'accent',
        title: 'Validating the test environment',
        description: elsewhere ? 'On another computer.' : working?.activity || 'Working…',
      }
    case 'approved':
      return {
        icon: BadgeCheck,
        tone: 'success',
        title: 'Approved',
        description: unlockedPhrase(next),
      }
    case 'failed':
      return {
        icon: CircleX,
        tone: 'danger',
        title: 'The validation didn’t finish',
        description: `${state.error === null ? '' : 'The reason stands below. '}Run it again when it’s mended.`,
      }
    case 'interrupted':
      return {
        icon: Pause,
        tone: 'warning',
        title: 'The validation was interrupted',
        description: 'The app quit while it ran. Nothing of it counts yet: run it again.',
      }
    case 'locked':
      return {
        icon: Lock,
        tone: 'neutral',
        title: 'Waiting for the test deployment',
        description: upstream
          ? `Stage ${pad2(upstream.number)} — ${upstream.name} must be approved first.`
          : 'The earlier stage must be approved first.',
      }
    case 'no_target':
      return {
        icon: TriangleAlert,
        tone: 'warning',
        title: 'No live test environment',
        description: 'Deploy to test first: the scenarios run against its URL.',
      }
    default:
      if (wasCanceled(state)) {
        return {
          icon: Pause,
          tone: 'neutral',
          title: 'The validation was canceled',
          description: 'Nothing of it counts: run it again.',
        }
      }
      return {
        icon: ShieldCheck,
        tone: 'accent',
        title: 'Ready to validate',
        description: `The scenarios run against ${target.host ?? 'the test environment'}. ${unlocks}`,
      }
  }
}

type Figure = [
  value: number | string,
  label: string,
  tone: 'success' | 'warning' | 'danger' | 'accent' | null,
]

export function figuresOf({ counts, scenarios, requirements }: Stage09View): Figure[] {
  const failures = scenarios.filter(({ ignored }) => ignored).length
  const waived = requirements.filter(({ ignored }) => ignored).length
  const verified = requirements.filter(each => each.verified).length
  const ignoring = (label: string, count: number) => (count ? `${label} · ${count} ignored` : label)
  const total = requirements.length
  return [
    [
      counts.passed,
      `${counts.passed === 1 ? 'scenario' : 'scenarios'} passed`,
      counts.passed ? 'success' : null,
    ],
    [counts.flaky, 'flaky · passed on retry', counts.flaky ? 'warning' : null],
    [counts.failed, ignoring('failed', failures), counts.failed > failures ? 'danger' : null],
    [
      total ? `${verified}/${total}` : '—',
      ignoring('requirements verified', waived),
      total ? (verified + waived === total ? 'accent' : 'danger') : null,
    ],
  ]
}

const Figures = ({ state }: { state: Stage09View }) => (
  <fieldset aria-label="Validation summary" className={styles.figures}>
    {figuresOf(state).map(([value, label, tone]) => (
      <span key={label}>
        <strong data-tone={tone ?? undefined} className={styles.figure}>
          {value}
        </strong>{' '}
        {label}
      </span>
    ))}
  </fieldset>
)
