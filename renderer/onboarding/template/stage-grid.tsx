/** A template's stages in their order, to look at or to pick from. */
import { Check } from 'lucide-react'
import { STAGE_KINDS, usualStage } from '../../../common/stage-kinds'
import type { StageKind, TemplateStage } from '../../../main/session/records'
import { pad2 } from '../../ui/format'
import { Icon } from '../../ui/kit'
import styles from './template.module.css'

/** The style sheet has as many. What a last row lacks is filled with empty cells, or the lines' color would show there. */
const COLUMNS = 5

interface StageGridProps {
  title: string
  hint: string
  stages: readonly TemplateStage[]
  /** Given, the grid offers every kind of stage as a button that picks it. */
  picking?: { toggle: (kind: StageKind) => void }
}

export function StageGrid({ title, hint, stages, picking }: StageGridProps) {
  const cellCount = picking ? STAGE_KINDS.length : stages.length
  const emptyCount = (COLUMNS - (cellCount % COLUMNS)) % COLUMNS
  return (
    <section aria-label={title} className={styles.grid}>
      <header className={styles.gridHead}>
        <h2 className={styles.gridTitle}>{title}</h2>
        <span className={styles.gridHint}>{hint}</span>
      </header>
      {cellCount === 0 ? (
        <p className={styles.none}>This template has no stages yet.</p>
      ) : (
        <ol className={styles.cells}>
          {picking
            ? STAGE_KINDS.map(kind => (
                <li key={kind}>
                  <KindButton
                    kind={kind}
                    position={stages.findIndex(stage => stage.kind === kind)}
                    onClick={() => picking.toggle(kind)}
                  />
                </li>
              ))
            : stages.map(({ id, name }, index) => (
                <li key={id}>
                  <Cell number={pad2(index + 1)} name={name} />
                </li>
              ))}
          {Array.from({ length: emptyCount }, (_, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they are all alike
            <li key={`empty ${index}`} aria-hidden />
          ))}
        </ol>
      )}
    </section>
  )
}

interface KindButtonProps {
  kind: StageKind
  /** Its index among the picked stages; -1: it isn't picked. */
  position: number
  onClick: () => void
}

function KindButton({ kind, position, onClick }: KindButtonProps) {
  const isPicked = position >= 0
  return (
    <button type="button" aria-pressed={isPicked} className={styles.pick} onClick={onClick}>
      <Cell number={isPicked ? pad2(position + 1) : '—'} name={usualStage(kind).name} muted={!isPicked} />
      {isPicked && <Icon icon={Check} size={14} className={styles.picked} />}
    </button>
  )
}

const Cell = ({ number, name, muted = false }: { number: string; name: string; muted?: boolean }) => (
  <span className={styles.cell}>
    <span className={styles.number}>{number}</span>
    <span className={muted ? styles.muted : undefined}>{name}</span>
  </span>
)
