/** The head of stage 09: the run and its target, four figures on its results, and what the approval waits for. */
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
import { duration, pad2 } from '../../ui/format'
import { Badge, type GateCardProps, type HeaderItem } from '../../ui/kit'
import { Ago, Elapsed, fixingGate, isBeingFixed, StageHead, unlockedPhrase } from '../common'
import styles from './stage09-screen.module.css'
import { hasNothingToShow, ignoredCount, wasCanceled } from './words'

/**
 * The view is handed to the shared head with two changes, and the head calls back for the facts
 * and the gate. Facts that don't apply are false or null entries in the list. For the gate, an
 * ongoing fix comes first: only when `fixingGate` returns nothing does `gateOf` choose a card by
 * the phase. The figures and everything about the run depend on whether there are results to show.
 */
export function Header09({ state }: { state: Stage09View }) {
  const { agent, target, planFrom, run } = state
  const hasResults = !hasNothingToShow(state)
  // A run without anything to show is hidden from the head altogether, together with its plan and
  // its time.
  const isRunShown = run !== null && hasResults
  return (
    <StageHead
      // This head doesn’t tell what the run has cost: a cost of 0 isn’t shown.
      view={{ ...state, run: isRunShown ? run : null, costUsd: 0 }}
      words={{ stopped: 'Canceled' }}
      badge={isBeingFixed(state) && <Badge variant="running" label="Being fixed" />}
      namesBranch
      facts={() => [
        { icon: Sparkles, label: `Playwright + ${agent.name}` },
        target.host !== null && { icon: Globe, label: `Target: ${target.host}` },
        isRunShown && planFrom !== null && { icon: Repeat, label: `Plan from run #${planFrom}` },
        isRunShown && timeOf(state),
      ]}
      gate={({ next, canApprove, agentName }) =>
        fixingGate(state, agentName) ?? gateOf(state, next, canApprove)
      }
    >
      {hasResults && <Figures state={state} />}
    </StageHead>
  )
}

/** How long the run has been going on, or when it finished. Null: it hasn't begun. */
function timeOf({ phase, run }: Stage09View): HeaderItem | null {
  // A run that has a finish time is told as finished, even while the phase still says running.
  if (phase === 'running' && !run?.finishedAt) {
    // The phase can be running before the run has a start time; then there is nothing to count
    // from, and the fact is left out.
    if (!run?.startedAt) return null
    const label = (
      <>
        Elapsed <Elapsed since={run.startedAt} />
      </>
    )
    return { icon: Timer, label }
  }
  // This also covers a run that was cut off: an interrupted one has a start but no finish, so no
  // time is shown for it.
  if (!run?.finishedAt) return null
  const label = (
    <>
      Finished <Ago at={run.finishedAt} />
      {run.durationMs ? ` · ${duration(run.durationMs)}` : null}
    </>
  )
  return { icon: Clock, label }
}

/** What the stage waits for: an approval, a run, or an earlier stage. `canApprove` is whether the user may approve it. */
export function gateOf(state: Stage09View, next: Stage | null, canApprove: boolean): GateCardProps {
  const { phase, target, working, upstream, elsewhere } = state
  switch (phase) {
    case 'ready':
      return approvalGate(state, next, canApprove)
    case 'review':
      // The reasons are whole sentences and are joined with spaces into one paragraph, in the
      // order in which the view gives them.
      return {
        icon: OctagonAlert,
        tone: 'danger',
        title: 'Not ready for approval',
        description: state.gateReasons.join(' '),
      }
    case 'running':
      // A run on another computer is told as such before any activity is looked at. `||` and not
      // `??`, so an empty activity also falls back to “Working…”.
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
      // The sentence that points below is added only when there is an error, because the notice
      // under the head appears only then.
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
      // Without an upstream stage in the view, the card falls back to a sentence that names none.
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
      // The stage hasn't been started, or its run was canceled.
      if (wasCanceled(state)) {
        // Cancellation has no case of its own in the switch, so it is told apart here, before the
        // card for a stage that is ready to start.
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
        description: `The scenarios run against ${target.host ?? 'the test environment'}. ${unlocksSentence(next)}`,
      }
  }
}

/** The run has found nothing that holds up the approval. */
function approvalGate(state: Stage09View, next: Stage | null, canApprove: boolean): GateCardProps {
  const unlocks = unlocksSentence(next)
  // The stage is ready, but this user can't approve it. The card explains who can, and has the
  // accent tone where an approver sees success.
  if (!canApprove) {
    return {
      icon: ShieldCheck,
      tone: 'accent',
      title: 'Waiting for a builder’s approval',
      description: `Validation-report.md is ready. A product builder or an admin approves it; comment on the report to weigh in. ${unlocks}`,
    }
  }
  const { featuresDoc } = state
  // With anything ignored, the card mustn't claim that the report confirms every requirement, so
  // the wording changes and gives the number. 0 leads to the plain sentence.
  const ignored = ignoredCount(state)
  return {
    icon: CircleCheck,
    tone: 'success',
    title: 'Ready for your approval',
    description: ignored
      ? `Every ${featuresDoc} requirement is verified or ignored (${ignored}): the approval keeps each note. ${unlocks}`
      : `Validation-report.md confirms every ${featuresDoc} requirement against the test environment. ${unlocks}`,
  }
}

/**
 * No next stage means that this one is the last of the pipeline.
 */
const unlocksSentence = (next: Stage | null) =>
  next ? `Approving unlocks stage ${pad2(next.number)}.` : 'Approving completes the pipeline.'

// ── Figures ──────────────────────────────────────────────────────────────────────────────────────────────────────

type Figure = [
  value: number | string,
  label: string,
  tone: 'success' | 'warning' | 'danger' | 'accent' | null,
]

/**
 * The scenario figures come from the view's counts, the ignored ones and the requirements from the
 * lists. With 8 passed, 1 flaky, 1 failed and ignored, and 5 of 6 requirements verified with the
 * sixth ignored, the figures read 8, 1, “failed · 1 ignored” without a tone, and 5/6 in accent.
 * Danger returns as soon as one failure isn't ignored.
 */
export function figuresOf({ counts, scenarios, requirements }: Stage09View): Figure[] {
  const ignoredFailures = scenarios.filter(({ ignored }) => ignored).length
  const ignoredRequirements = requirements.filter(({ ignored }) => ignored).length
  const verified = requirements.filter(requirement => requirement.verified).length
  const total = requirements.length
  // Adding the two works because a requirement is counted once, as verified or as ignored. 5
  // verified and 1 ignored settle 6; 5 and 0 leave one open.
  const areAllSettled = verified + ignoredRequirements === total
  const requirementsTone = areAllSettled ? 'accent' : 'danger'
  // A count of 0 leaves the label as it is.
  const withIgnored = (label: string, count: number) => (count ? `${label} · ${count} ignored` : label)
  // Without requirements, the last figure is a dash without a tone: 0 of 0 would otherwise pass
  // for settled.
  return [
    [
      counts.passed,
      `${counts.passed === 1 ? 'scenario' : 'scenarios'} passed`,
      counts.passed ? 'success' : null,
    ],
    [counts.flaky, 'flaky · passed on retry', counts.flaky ? 'warning' : null],
    [
      counts.failed,
      withIgnored('failed', ignoredFailures),
      counts.failed > ignoredFailures ? 'danger' : null,
    ],
    [
      total ? `${verified}/${total}` : '—',
      withIgnored('requirements verified', ignoredRequirements),
      total ? requirementsTone : null,
    ],
  ]
}

/**
 * The label serves as the key, so the four labels must differ from one another. A null tone
 * becomes undefined, which makes React leave the attribute out.
 */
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
