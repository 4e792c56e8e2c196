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

export const versionStep = ({ fromVersion, toVersion }: Pick<TemplatePlan, 'fromVersion' | 'toVersion'>) =>
  `${fromVersion == null ? '' : `v${fromVersion} `}→ v${toVersion}`

const runs = ({ fromVersion }: ChangePlan) => (fromVersion == null ? 'an earlier version' : `v${fromVersion}`)

export function updateDescription(sync: TemplatePlan): string {
  const on = sync.updatedAt ? ` on ${formatDate(sync.updatedAt)}` : ''
  return `${sync.templateName} changed${on}. This pipeline still runs ${runs(sync)}. Resync to apply the new stage settings and tools.`
}

/** "10 stages"; "10 → 11 stages" */
export const stageCounts = ({ stageCount: { from, to } }: Pick<ChangePlan, 'stageCount'>) =>
  from === to ? counted(to, 'stage') : `${from} → ${to} stages`

export const changesSubtitle = (sync: TemplatePlan) =>
  `${versionStep(sync)} · ${stageCounts(sync)}. This pipeline runs ${runs(sync)}.`

/** "03, 06" */
export const restartNumbers = ({ restarts }: Pick<ChangePlan, 'restarts'>) => restarts.map(pad2).join(', ')

/** What only has another place isn't told in short lists. */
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

/** Each kind of detail: within a line of others, and as a row of its own. */
const DETAILS: Record<
  ChangeDetail['field'],
  { label: string; short: (detail: ChangeDetail) => string; full?: (detail: ChangeDetail) => string }
> = {
  tools: {
    label: 'Tools',
    short({ added, removed }) {
      const parts = [
        [toolNames(added), 'added'],
        [toolNames(removed), 'removed'],
      ] as const
      const told = parts.flatMap(([names, verb]) => (names.length ? `${listWords(names)} ${verb}` : []))
      return told.join(', ') || 'tools reordered'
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
    full: ({ from, to }) => step(from, to, gate => GATE_META[gate as GateMode]?.option),
  },
  maxAttempts: {
    label: 'Attempts',
    short: ({ to }) => (Number(to) > 1 ? `${to} attempts` : 'no retries'),
  },
  mode: {
    label: 'What it does',
    short: ({ to }) => (to ? `now “${modeLabel(to) ?? to}”` : 'back to its standard work'),
    full: ({ from, to }) => step(from, to, mode => (mode ? modeLabel(mode) : 'Standard')),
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

const step = (from: Value, to: Value, worded: (value: Value) => string | undefined = () => undefined) =>
  [from, to].map(value => worded(value) ?? (value || '—')).join(' → ')

export const detailSummary = (detail: ChangeDetail) => DETAILS[detail.field].short(detail)

export function detailLine(detail: ChangeDetail): { label: string; text: string } {
  const { label, full } = DETAILS[detail.field]
  return { label, text: full ? full(detail) : step(detail.from, detail.to) }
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
  const unbroken = sorted.length > 2 && last - first === sorted.length - 1
  return unbroken ? `${pad2(first)}–${pad2(last)}` : listWords(sorted.map(pad2))
}

const changesTools = ({ details }: PlannedChange) =>
  details.some(({ field, added, removed }) => field === 'tools' && Boolean(added?.length || removed?.length))
const changesMode = ({ details }: PlannedChange) => details.some(({ field }) => field === 'mode')

/** The stage will do something else than before, and not only elsewhere or more often. */
export const changesWork = (change: PlannedChange) => changesTools(change) || changesMode(change)

function newThings(change: PlannedChange) {
  if (!changesMode(change)) return 'the new tools'
  return change.details.some(({ field }) => field === 'tools') ? 'the new tools and mode' : 'its new mode'
}

const named = (change: PlannedChange) => `${pad2(changeNumber(change))}\u00a0·\u00a0${change.name}`

/** What becomes of the work that the project's stages have done; empty when there is nothing to say. */
export function effectNote(
  { changes }: Pick<ChangePlan, 'changes'>,
  stages: readonly Pick<Stage, 'number' | 'status'>[],
): string {
  const done = stages.filter(({ status }) => status === 'done').map(({ number }) => number)
  const restarting = changes.filter(({ effect }) => effect === 'restart')
  const later = changes.filter(change => change.effect === 'next_run' && changesWork(change))
  const notes = later.map(
    change => `${named(change)} keeps its work and uses ${newThings(change)} from its next task.`,
  )
  if (restarting.length === 1) {
    notes.unshift(`${named(restarting[0]!)} starts over with ${newThings(restarting[0]!)}.`)
  } else if (restarting.length) {
    notes.unshift(`${listWords(restarting.map(named))} start over with the new settings.`)
  }
  if (done.length) {
    notes.unshift(
      `Approved artifacts from ${done.length === 1 ? 'stage' : 'stages'} ${stageRange(done)} are kept.`,
    )
  }
  return notes.join(' ')
}
