/** What a planned change of a project's pipeline says: in a line, in full, and what it does to finished work. */
import type {
  ChangeDetail,
  ChangePlan,
  GateMode,
  PlannedChange,
  Stage,
  StageMode,
  TemplatePlan,
} from '../../../main/session/records'
import { counted, pad2 } from '../../ui/format/numbers'
import { formatDate } from '../../ui/format/time'
import { toolName } from '../../ui/format/tools'
import { GATE_META, listWords, MODE_META } from '../template-model'

export const hasTemplateUpdate = (sync: TemplatePlan | null): sync is TemplatePlan =>
  sync !== null && !sync.upToDate && sync.changes.length > 0

/** "v2 → v3", or "→ v3" when nobody knows which version the project has. */
export function versionStep({ fromVersion, toVersion }: Pick<TemplatePlan, 'fromVersion' | 'toVersion'>) {
  const step = `→ v${toVersion}`
  return fromVersion == null ? step : `v${fromVersion} ${step}`
}

const currentVersion = ({ fromVersion }: ChangePlan) =>
  fromVersion == null ? 'an earlier version' : `v${fromVersion}`

export function updateDescription(sync: TemplatePlan): string {
  const on = sync.updatedAt ? ` on ${formatDate(sync.updatedAt)}` : ''
  return `${sync.templateName} changed${on}. This pipeline still runs ${currentVersion(sync)}. Resync to apply the new stage settings and tools.`
}

/** "10 stages"; "10 → 11 stages" */
export const stageCounts = ({ stageCount: { from, to } }: Pick<ChangePlan, 'stageCount'>) =>
  from === to ? counted(to, 'stage') : `${from} → ${to} stages`

export const changesSubtitle = (sync: TemplatePlan) =>
  `${versionStep(sync)} · ${stageCounts(sync)}. This pipeline runs ${currentVersion(sync)}.`

/** "03, 06" */
export const restartNumbers = ({ restarts }: Pick<ChangePlan, 'restarts'>) => restarts.map(pad2).join(', ')

/** Short lists leave out the stages that have only moved to another place. */
export const visibleChanges = ({ changes }: Pick<ChangePlan, 'changes'>) =>
  changes.filter(({ change }) => change !== 'moved')

export const changeNumber = ({ stageNumber, previousNumber }: PlannedChange) =>
  stageNumber ?? previousNumber ?? 0

const GATE_WORDS: Record<GateMode, string> = {
  approval: 'approval gate',
  auto: 'auto-continue',
  pause_on_failure: 'pause on failure',
}

const toolNames = (ids: readonly string[] = []) => ids.map(toolName)
const modeLabel = (mode: unknown) => MODE_META[mode as StageMode]?.label

interface DetailWords {
  label: string
  /** Its part of a line that tells all details of a change, as "output SPEC.md, no retries". */
  short: (detail: ChangeDetail) => string
  /** Its text in a row of its own, beside the label. Without it, the row has the old and the new value. */
  full?: (detail: ChangeDetail) => string
}

const DETAILS: Record<ChangeDetail['field'], DetailWords> = {
  tools: {
    label: 'Tools',
    short({ added, removed }) {
      const parts: string[] = []
      if (added?.length) parts.push(`${listWords(toolNames(added))} added`)
      if (removed?.length) parts.push(`${listWords(toolNames(removed))} removed`)
      return parts.join(', ') || 'tools reordered'
    },
    full({ added, removed }) {
      const names = [
        ...toolNames(added).map(name => `+ ${name}`),
        ...toolNames(removed).map(name => `− ${name}`),
      ]
      return names.join(', ') || 'Same tools, new order'
    },
  },
  gate: {
    label: 'After it',
    short: ({ to }) => GATE_WORDS[to as GateMode] ?? String(to),
    full: ({ from, to }) => valueStep(from, to, gate => GATE_META[gate as GateMode]?.option),
  },
  maxAttempts: {
    label: 'Attempts',
    short: ({ to }) => (Number(to) > 1 ? `${to} attempts` : 'no retries'),
  },
  mode: {
    label: 'What it does',
    short: ({ to }) => (to ? `now “${modeLabel(to) ?? to}”` : 'back to its standard work'),
    full: ({ from, to }) => valueStep(from, to, mode => (mode ? modeLabel(mode) : 'Standard')),
  },
  artifactName: {
    label: 'Output',
    short: ({ to }) => (to ? `output ${to}` : 'no output file'),
  },
  name: {
    label: 'Name',
    short: ({ from }) => `renamed from ${from || '—'}`,
  },
  loop: {
    label: 'Loop',
    short: ({ summary }) => summary ?? '',
    full: ({ summary }) => summary ?? '',
  },
}

type Value = ChangeDetail['from']

/** "1 → 3". `labelOf` may have a label for a value, as "Require approval" for "approval". */
function valueStep(from: Value, to: Value, labelOf?: (value: Value) => string | undefined): string {
  const words = (value: Value) => labelOf?.(value) ?? (value || '—')
  return `${words(from)} → ${words(to)}`
}

export const detailSummary = (detail: ChangeDetail) => DETAILS[detail.field].short(detail)

export function detailLine(detail: ChangeDetail): { label: string; text: string } {
  const { label, full } = DETAILS[detail.field]
  return { label, text: full ? full(detail) : valueStep(detail.from, detail.to) }
}

export function changeSummary({ change, previousNumber, details }: PlannedChange): string {
  switch (change) {
    case 'loop':
      return details.length === 1 ? 'loop settings changed' : `${details.length} loop settings changed`
    case 'added':
      return 'new stage'
    case 'removed':
      return 'removed'
    case 'moved':
      return `was stage ${pad2(previousNumber ?? 0)}`
    default:
      return details.map(detailSummary).join(', ')
  }
}

/** "03–06" for more than two in a row; else "03 and 07". */
export function stageRange(numbers: readonly number[]): string {
  const sorted = [...new Set(numbers)].sort((a, b) => a - b)
  const first = sorted[0] ?? 0
  const last = sorted.at(-1) ?? 0
  const isUnbroken = sorted.length > 2 && last - first === sorted.length - 1
  return isUnbroken ? `${pad2(first)}–${pad2(last)}` : listWords(sorted.map(pad2))
}

const changesTools = ({ details }: PlannedChange) =>
  details.some(({ field, added, removed }) => field === 'tools' && Boolean(added?.length || removed?.length))
const changesMode = ({ details }: PlannedChange) => details.some(({ field }) => field === 'mode')

/** Whether the stage will do other work than before. Another place or more attempts don't count. */
const changesWork = (change: PlannedChange) => changesTools(change) || changesMode(change)

function newThings(change: PlannedChange) {
  if (!changesMode(change)) return 'the new tools'
  return change.details.some(({ field }) => field === 'tools') ? 'the new tools and mode' : 'its new mode'
}

/** "03 · Visual identity", with spaces that never break */
const numberedName = (change: PlannedChange) => `${pad2(changeNumber(change))}\u00a0·\u00a0${change.name}`

/** What becomes of the work that the project's stages have done; empty when there is nothing to say. */
export function effectNote(
  { changes }: Pick<ChangePlan, 'changes'>,
  stages: readonly Pick<Stage, 'number' | 'status'>[],
): string {
  const notes: string[] = []

  const doneNumbers = stages.filter(({ status }) => status === 'done').map(({ number }) => number)
  if (doneNumbers.length) {
    const from = `${doneNumbers.length === 1 ? 'stage' : 'stages'} ${stageRange(doneNumbers)}`
    notes.push(`Approved artifacts from ${from} are kept.`)
  }

  const restarting = changes.filter(({ effect }) => effect === 'restart')
  if (restarting.length === 1) {
    notes.push(`${numberedName(restarting[0]!)} starts over with ${newThings(restarting[0]!)}.`)
  } else if (restarting.length) {
    notes.push(`${listWords(restarting.map(numberedName))} start over with the new settings.`)
  }

  for (const change of changes) {
    if (change.effect === 'next_run' && changesWork(change)) {
      notes.push(`${numberedName(change)} keeps its work and uses ${newThings(change)} from its next task.`)
    }
  }
  return notes.join(' ')
}
