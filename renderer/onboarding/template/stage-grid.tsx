/** A template's stages in their order, to look at or to pick from. */
import { Check } from 'lucide-react'
import { STAGE_KINDS, usualStage } from '../../../common/stage-kinds'
import type { StageKind, TemplateStage } from '../../../main/session/records'
import { pad2 } from '../../ui/format'
import { Icon } from '../../ui/kit'
import styles from './template.module.css'

const COLUMNS = 5

interface StageGridProps {
  title: string
  hint: string
  stages: readonly TemplateStage[]
  /** With it, every kind of stage is there to be picked. */
  pick?: { picked: readonly StageKind[]; toggle: (kind: StageKind) => void }
}

export function StageGrid({ title, hint, stages, pick }: StageGridProps) {
  const cells = pick ? STAGE_KINDS.length : stages.length
  return (
    <section aria-label={title} className={styles.grid}>
      <header className={styles.gridHead}>
        <h2 className={styles.gridTitle}>{title}</h2>
        <span className={styles.gridHint}>{hint}</span>
      </header>
      {cells === 0 ? (
        <p className={styles.none}>This template has no stages yet.</p>
      ) : (
        <ol className={styles.cells}>
          {pick
            ? STAGE_KINDS.map(kind => {
                const at = stages.findIndex(stage => stage.kind === kind)
                return (
                  <li key={kind}>
                    <button
                      type="button"
                      aria-pressed={at >= 0}
                      className={styles.pick}
                      onClick={() => pick.toggle(kind)}
                    >
                      <Cell
                        number={at >= 0 ? pad2(at + 1) : '—'}
                        name={usualStage(kind).name}
                        muted={at < 0}
                      />
                      {at >= 0 && <Icon icon={Check} size={14} className={styles.picked} />}
                    </button>
                  </li>
                )
              })
            : stages.map(({ id, name }, at) => (
                <li key={id}>
                  <Cell number={pad2(at + 1)} name={name} />
                </li>
              ))}
          {Array.from({ length: (COLUMNS - (cells % COLUMNS)) % COLUMNS }, (_, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they are all alike
            <li key={`empty ${at}`} aria-hidden />
          ))}
        </ol>
      )}
    </section>
  )
}

const Cell = ({ number, name, muted = false }: { number: string; name: string; muted?: boolean }) => (
  <span className={styles.cell}>
    <span className={styles.number}>{number}</span>
    <span className={muted ? styles.muted : undefined}>{name}</span>
  </span>
)
