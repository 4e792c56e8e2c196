/** What the states and actions of AI teammates are called, and how teammates and their work are searched. */
import {
  CirclePause,
  Clock,
  ExternalLink,
  FileText,
  LoaderCircle,
  Megaphone,
  Minus,
  Plug,
  Plus,
} from 'lucide-react'
import type { Assignment, Teammate } from '../../main/team/records'
import { toolName } from '../ui/format'
import type { KitIcon, StatusTone } from '../ui/kit'

interface StatusWords {
  label: string
  tone: StatusTone
  icon: KitIcon
}

const STATUS: Readonly<Record<Teammate['status'], StatusWords>> = {
  working: { label: 'Working', tone: 'accent', icon: LoaderCircle },
  waiting: { label: 'Waiting', tone: 'warning', icon: Clock },
  idle: { label: 'Idle', tone: 'ghost', icon: Minus },
}

/** The pill on a teammate's card. */
export function statusPillOf({ status, paused }: Pick<Teammate, 'status' | 'paused'>) {
  const words = STATUS[status] ?? STATUS.idle
  if (paused) return { ...words, label: 'Paused', tone: 'neutral' as const }
  return { ...words, spin: status === 'working' }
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

/** For tools whose name in the catalog is too long for a chip. */
const SHORT: Partial<Record<string, string>> = {
  plovin_platform: 'Plovin',
  nginx_proxy_manager: 'Nginx',
  lint_typecheck: 'Lint',
  pen_dev: 'Pen.dev',
}

export const shortToolName = (id: string) => SHORT[id] ?? toolName(id)

const matches = (query: string, texts: (string | null | undefined)[]) =>
  texts.filter(Boolean).join(' ').toLowerCase().includes(query.trim().toLowerCase())

export const filterTeammates = (teammates: readonly Teammate[], query: string) =>
  teammates.filter(({ name, roleTitle, assignment }) =>
    matches(query, [name, roleTitle, assignment?.text, assignment?.projectName, assignment?.stageName]),
  )

export const filterAssignments = (assignments: readonly Assignment[], query: string) =>
  assignments.filter(({ title, teammateName, projectName, stageName, waitingReason }) =>
    matches(query, [title, teammateName, projectName, stageName, waitingReason]),
  )

/**
 * The teammate that makes assigned work begin by itself. Of several, one that isn't paused is taken. Null: there is none,
 * and work stays queued.
 */
export function orchestratorOf(teammates: readonly Teammate[]): Teammate | null {
  const orchestrators = teammates.filter(({ preset }) => preset === 'orchestrator')
  return orchestrators.find(({ paused }) => !paused) ?? orchestrators[0] ?? null
}
