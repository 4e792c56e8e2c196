/** How the states of stages, tools and gates are worded and marked, wherever they are shown. */
import {
  Check,
  CircleAlert,
  CircleCheck,
  CircleDashed,
  CircleMinus,
  CirclePause,
  CircleQuestionMark,
  CircleSlash,
  CircleX,
  FastForward,
  GitPullRequest,
  Hourglass,
  LoaderCircle,
  MessageSquare,
  Pause,
  Repeat,
  TriangleAlert,
  UserCheck,
  X,
} from 'lucide-react'
import type { StageStatus } from '../../../../main/session/records'
import type { KitIcon } from '../icon'

/**
 * `StatusPill` and `Sign` write the tone to `data-tone`. `Pill` has its own list of tones, without
 * "ghost" but with "outline".
 */
export type StatusTone = 'success' | 'accent' | 'warning' | 'danger' | 'neutral' | 'ghost'

/**
 * `Badge` spreads a preset straight into `StatusPill`, so these field names have to stay the same
 * as that component's props. `Sign` takes the same fields apart by name.
 */
export interface StatusPreset {
  tone: StatusTone
  icon: KitIcon
  label: string
  spin?: boolean
}

/**
 * `Badge` looks a received status up among these keys. A key added here therefore gives that
 * status a badge at once, while one that isn't here, such as "paused", draws nothing, though
 * `SIGNS` knows it. `as const satisfies` checks each entry against `StatusPreset` and still keeps
 * the exact keys, from which `BadgeVariant` is made.
 */
export const BADGE_VARIANTS = {
  done: { tone: 'success', icon: Check, label: 'Done' },
  running: { tone: 'accent', icon: LoaderCircle, label: 'Running', spin: true },
  failed: { tone: 'danger', icon: X, label: 'Failed' },
  interrupted: { tone: 'warning', icon: Pause, label: 'Interrupted' },
  needs_review: { tone: 'warning', icon: TriangleAlert, label: 'Needs review' },
  queued: { tone: 'neutral', icon: Hourglass, label: 'Queued' },
  not_started: { tone: 'ghost', icon: CircleDashed, label: 'Not started' },
  connected: { tone: 'success', icon: Check, label: 'Connected' },
  imported: { tone: 'success', icon: Check, label: 'Imported' },
  approval_gate: { tone: 'accent', icon: UserCheck, label: 'Approval gate' },
  auto_continue: { tone: 'neutral', icon: FastForward, label: 'Auto-continue' },
  pause_on_failure: { tone: 'warning', icon: Pause, label: 'Pause on failure' },
  waiting_for_you: { tone: 'warning', icon: MessageSquare, label: 'Waiting for you' },
  token_expiring: { tone: 'warning', icon: TriangleAlert, label: 'Token expiring' },
  not_connected: { tone: 'ghost', icon: CircleDashed, label: 'Not connected' },
} as const satisfies Record<string, StatusPreset>

/**
 * Follows the table: an entry that is renamed or removed there no longer compiles where its old
 * name is used as a variant.
 */
export type BadgeVariant = keyof typeof BADGE_VARIANTS

/** A line's own state: a cross says that it failed, a question mark that nobody could find out. */
export const SIGNS = {
  done: { tone: 'success', icon: CircleCheck, label: 'Done' },
  passed: { tone: 'success', icon: CircleCheck, label: 'Passed' },
  retried: { tone: 'warning', icon: Repeat, label: 'Passed on retry' },
  needs_review: { tone: 'warning', icon: TriangleAlert, label: 'Needs review' },
  waiting: { tone: 'warning', icon: MessageSquare, label: 'Waiting for you' },
  review: { tone: 'accent', icon: GitPullRequest, label: 'In review' },
  paused: { tone: 'warning', icon: CirclePause, label: 'Paused' },
  blocked: { tone: 'warning', icon: CircleAlert, label: 'Blocked' },
  failed: { tone: 'danger', icon: CircleX, label: 'Failed' },
  unknown: { tone: 'danger', icon: CircleQuestionMark, label: 'Unknown' },
  running: { tone: 'accent', icon: LoaderCircle, label: 'Running', spin: true },
  queued: { tone: 'ghost', icon: CircleDashed, label: 'Queued' },
  skipped: { tone: 'ghost', icon: CircleMinus, label: 'Skipped' },
  canceled: { tone: 'ghost', icon: CircleSlash, label: 'Canceled' },
} as const satisfies Record<string, StatusPreset>

/**
 * `Sign` reads its preset without a fallback, so a string from elsewhere has to be narrowed to one
 * of these keys first.
 */
export type SignState = keyof typeof SIGNS

/** A stage's status, or what a list says in its place. */
export type StageStanding = StageStatus | 'interrupted'

/**
 * Being a full `Record`, it doesn't compile until a status added to `StageStanding` has its words
 * here. `StageProgress` takes the tooltips of its segments from it.
 */
export const STAGE_STATUS_LABEL: Record<StageStanding, string> = {
  not_started: 'Not started',
  queued: 'Queued',
  running: 'Running',
  needs_review: 'Needs review',
  done: 'Done',
  failed: 'Failed',
  interrupted: 'Interrupted',
}

/**
 * These are class names as well: `SegmentedProgress` reads `styles[state]`, so a state renamed
 * here needs the same change in its style sheet.
 */
export type SegmentState = 'done' | 'current' | 'review' | 'failed' | 'pending'

/**
 * A status that isn't listed, such as "queued" or "not_started", becomes "pending" in `segmentOf`.
 * Stages that are done, running and queued give the segments done, current and pending, and
 * `StageProgress` calls them "1 of 3 stages done". "interrupted" shares the segment of
 * "needs_review".
 */
const SEGMENTS: Partial<Record<string, SegmentState>> = {
  done: 'done',
  running: 'current',
  needs_review: 'review',
  interrupted: 'review',
  failed: 'failed',
}

/** The segment of a stage in a project's line. */
export const segmentOf = (status: string): SegmentState => SEGMENTS[status] ?? 'pending'
