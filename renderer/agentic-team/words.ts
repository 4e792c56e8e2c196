/** The words and signs of AI teammates, and how they and their work are found. */
import {
  CirclePause,
  Clock,
  ExternalLink,
  FileText,
  Hourglass,
  LoaderCircle,
  Megaphone,
  Minus,
  Plug,
  Plus,
} from 'lucide-react'
import type { Assignment, Teammate } from '../../main/team/records'
import { toolName } from '../ui/format'
import type { KitIcon, StatusTone } from '../ui/kit'

interface Standing {
  label: string
  tone: StatusTone
  icon: KitIcon
}

const STATUS: Readonly<Record<Teammate['status'], Standing>> = {
  working: { label: 'Working', tone: 'accent', icon: LoaderCircle },
  waiting: { label: 'Waiting', tone: 'warning', icon: Clock },
  idle: { label: 'Idle', tone: 'ghost', icon: Minus },
}
const BEGINS: Standing = { label: 'Queued', tone: 'neutral', icon: Hourglass }

/** `begins`: nothing is under way yet, but its work begins by itself. */
export function standingOf({ status, paused }: Pick<Teammate, 'status' | 'paused'>, begins: boolean) {
  const standing = begins ? BEGINS : (STATUS[status] ?? STATUS.idle)
  return paused
    ? { ...standing, label: 'Paused', tone: 'neutral' as const }
    : { ...standing, spin: status === 'working' }
}

export type Action = Teammate['primaryAction'] | 'resume'

export const ACTION: Readonly<Record<Action, { label: string; icon: KitIcon }>> = {
  pause: { label: 'Pause', icon: CirclePause },
  resume: { label: 'Resume', icon: CirclePause },
  open_run: { label: 'Open run', icon: ExternalLink },
  assign: { label: 'Assign', icon: Plus },
  nudge: { label: 'Nudge', icon: Megaphone },
  open_tool: { label: 'Open tool', icon: Plug },
  open_spec: { label: 'Open spec', icon: FileText },
}

/** Where the catalog's name is too long for a chip. */
const SHORT: Partial<Record<string, string>> = {
  plovin_platform: 'Plovin',
  nginx_proxy_manager: 'Nginx',
  lint_typecheck: 'Lint',
  pen_dev: 'Pen.dev',
}

export const shortToolName = (id: string) => SHORT[id] ?? toolName(id)

// ── Finding them ─────────────────────────────────────────────────────────────────────────────────────────────────

const contains = (query: string, texts: (string | null | undefined)[]) =>
  texts.filter(Boolean).join(' ').toLowerCase().includes(query.trim().toLowerCase())

export const filterTeammates = (teammates: readonly Teammate[], query: string) =>
  teammates.filter(({ name, roleTitle, assignment: on }) =>
    contains(query, [name, roleTitle, on?.text, on?.projectName, on?.stageName]),
  )

export const filterAssignments = (assignments: readonly Assignment[], query: string) =>
  assignments.filter(({ title, teammateName, projectName, stageName, waitingReason }) =>
    contains(query, [title, teammateName, projectName, stageName, waitingReason]),
  )

// ── Who hands the work on ────────────────────────────────────────────────────────────────────────────────────────

/** While one is there and isn't paused, assigned work begins by itself. Without one, it stays queued. */
export function orchestratorOf(teammates: readonly Teammate[]): Teammate | null {
  const all = teammates.filter(({ preset }) => preset === 'orchestrator')
  return all.find(({ paused }) => !paused) ?? all[0] ?? null
}
