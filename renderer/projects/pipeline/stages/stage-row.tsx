/** A stage as one line of a list: what it is, what it works with, what it hands over, and where it stands. */
import { ChevronDown, ChevronRight, FileText, GitBranch, Globe } from 'lucide-react'
import type { ReactNode } from 'react'
import { standingOf } from '../../../../common/whose-turn'
import type { Stage } from '../../../../main/session/records'
import { type chipStatus, pad2, stageWhen } from '../../../ui/format'
import { Badge, cx, Icon, type KitIcon, StalePill, ToolChip } from '../../../ui/kit'
import type { StageOutput } from './rules'
import styles from './stage-row.module.css'

export interface Chip {
  label: string
  status: ReturnType<typeof chipStatus>
  title: string
}

const MAX_CHIPS = 3
/** So many characters have room in all labels together. */
const CHIP_CHARS = 26

/** How many of the chips have room in the row: the first always, others while their names are short. */
export function visibleChips(chips: readonly Pick<Chip, 'label'>[]): number {
  const candidates = chips.slice(0, MAX_CHIPS)
  let totalLength = 0
  for (const [index, { label }] of candidates.entries()) {
    totalLength += label.length
    if (index > 0 && totalLength > CHIP_CHARS) return index
  }
  return candidates.length
}

const OUTPUT_ICON: Record<StageOutput['kind'], KitIcon> = { file: FileText, repo: GitBranch, url: Globe }

interface StageRowProps {
  stage: Pick<Stage, 'number' | 'name' | 'status' | 'stale' | 'lastRunAt' | 'waitsFor' | 'halt'>
  output: StageOutput
  chips: readonly Chip[]
  expanded: boolean
  onToggle: () => void
  /** Opens the stage's screen. Without one, a click on the row expands or collapses it. */
  onOpen?: () => void
  /** Shown under the line while it is expanded. */
  children?: ReactNode
}

export function StageRow({ stage, output, chips, expanded, onToggle, onOpen, children }: StageRowProps) {
  const number = pad2(stage.number)
  const visibleCount = visibleChips(chips)

  return (
    <fieldset
      id={`stage-${stage.number}`}
      aria-label={`${number} · ${stage.name}`}
      data-status={standingOf(stage)}
      className={styles.stage}
    >
      <div className={styles.row}>
        <button
          type="button"
          title={onOpen && `Open stage ${number}`}
          className={cx(styles.main, onOpen && styles.opens)}
          onClick={onOpen ?? onToggle}
        >
          <span className={styles.number}>{number}</span>
          <span className={styles.named}>
            <span title={stage.name} className={styles.name}>
              {stage.name}
            </span>
            {stage.stale && <StalePill />}
          </span>
          <span className={styles.chips}>
            {chips.slice(0, visibleCount).map(chip => (
              <ToolChip key={chip.label} {...chip} />
            ))}
            <MoreChips chips={chips.slice(visibleCount)} />
          </span>
        </button>
        <span title={output.label} className={styles.output}>
          <Icon icon={OUTPUT_ICON[output.kind]} className={styles.quiet} />
          <span className={styles.outputName}>{output.label}</span>
        </span>
        <Badge status={standingOf(stage)} />
        <span className={styles.when}>{stage.status !== 'not_started' && stageWhen(stage)}</span>
        <button
          type="button"
          aria-label={`${expanded ? 'Collapse' : 'Expand'} ${stage.name}`}
          aria-expanded={expanded}
          className={styles.fold}
          onClick={onToggle}
        >
          <Icon icon={expanded ? ChevronDown : ChevronRight} />
        </button>
      </div>
      {expanded && children && <div className={styles.content}>{children}</div>}
    </fieldset>
  )
}

/** Counts the chips that have no room. A tooltip names them. */
export const MoreChips = ({ chips, className }: { chips: readonly Chip[]; className?: string }) =>
  chips.length > 0 && (
    <span title={chips.map(({ title }) => title).join('\n')} className={cx(styles.more, className)}>
      +{chips.length}
    </span>
  )
