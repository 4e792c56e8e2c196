/** The phases side by side, each as a column of features that the user can drag from one to another. */
import { Lock, MessageSquare, Pencil, TriangleAlert } from 'lucide-react'
import type { DragEvent } from 'react'
import type {
  BegunPhase,
  CuratedPhase,
  CuratedPlan,
  ScopeFeature,
} from '../../../../main/stages/build/plan/records'
import { counted } from '../../../ui/format'
import { cx, Icon, InlineAlert, MenuItem, RowMenu } from '../../../ui/kit'
import { Pane, useStageAgent } from '../../common'
import { phaseColor, phaseTitle, unplannedText, weekRange } from '../plan'
import type { LoadedStage05 } from '../use-stage05'
import { FeatureRow } from './feature-row'
import styles from './phase-columns.module.css'
import { UnplannedFeature } from './unplanned-feature'
import { type FeatureMoves, useFeatureMoves } from './use-feature-moves'

interface PhaseColumnsProps {
  handle: LoadedStage05
  plan: CuratedPlan
  editable: boolean
  onEditPhase: (phase: CuratedPhase) => void
  /** Begins a request for changes that names the phase. */
  onAskPhase: (phase: CuratedPhase) => void
}

/**
 * Phases are told apart by `number` throughout: as the React key, to find the begun phase and to
 * match the drop place. Two phases with the same number would light up together during a drag.
 */
export function PhaseColumns({ handle, plan, editable, onEditPhase, onAskPhase }: PhaseColumnsProps) {
  const { phases, unplanned } = plan
  const { begun } = handle.state
  // One set of moves serves the unplanned features and all columns, so a drag that starts in one
  // place can end in another.
  const moves = useFeatureMoves(handle, phases)
  // The plan holds only ids. One that isn't in the list of features gives undefined here, and its
  // row shows the id instead of a name.
  const features = new Map(handle.state.features.map(feature => [feature.id, feature]))
  return (
    <Pane aria-label="Phases">
      {unplanned.length > 0 && (
        <InlineAlert
          tone="warning"
          title={`${unplannedText(unplanned.length)}${editable ? ' — drag into a phase:' : ':'}`}
          className={styles.unplanned}
        >
          <ul className={styles.chips}>
            {unplanned.map(id => (
              <UnplannedFeature
                key={id}
                id={id}
                feature={features.get(id)}
                menu={editable && moves.menuOf(id)}
                dragged={id === moves.draggedId}
                {...(editable && moves.dragProps(id))}
              />
            ))}
          </ul>
        </InlineAlert>
      )}
      <div ref={moves.board} className={styles.columns}>
        {phases.map(phase => (
          <PhaseColumn
            key={phase.number}
            phase={phase}
            begun={begun.find(({ number }) => number === phase.number)}
            features={features}
            moves={moves}
            editable={editable}
            onEdit={onEditPhase}
            onAsk={onAskPhase}
          />
        ))}
      </div>
    </Pane>
  )
}

interface PhaseColumnProps {
  phase: CuratedPhase
  /** Set once the phase is being built, or has been. */
  begun: BegunPhase | undefined
  /** All features of the plan, by their ids. */
  features: ReadonlyMap<string, ScopeFeature>
  moves: FeatureMoves
  /**
   * Whether the plan as a whole may be changed. What has begun is held back separately, for the
   * head and for each feature.
   */
  editable: boolean
  onEdit: (phase: CuratedPhase) => void
  onAsk: (phase: CuratedPhase) => void
}

/**
 * A begun phase loses the menu in its head, but its features are judged one by one: only those
 * that the build took up are fixed. `begun.features` is compared with names, so an id is first
 * turned into its feature's name. A fixed feature gets neither a menu nor drag props, and as the
 * keys are handled by the menu's button, the keyboard can't move it either.
 */
function PhaseColumn({ phase, begun, features, moves, editable, onEdit, onAsk }: PhaseColumnProps) {
  const { number, features: featureIds } = phase
  // It is -1 for an empty phase, which does no harm: there are no rows then to ask for a line.
  const lastIndex = featureIds.length - 1
  /** The index at which the dragged feature would be dropped. Null: not into this phase. */
  const dropIndex = moves.dropPlace?.phase === number ? moves.dropPlace.index : null

  /** A feature stays in its phase once that is being built. */
  const isFixed = (id: string) => begun?.features.includes(features.get(id)?.name ?? id) ?? false

  // With three features, the drop indexes 0 to 2 put the line above the row of that index. Index 3
  // means the end, where no row follows, so row 2 draws it below itself. When `dropIndex` is null,
  // neither comparison holds and no line is drawn.
  function dropLine(index: number) {
    if (dropIndex === index) return 'above'
    return dropIndex === featureIds.length && index === lastIndex ? 'below' : null
  }

  // The middle of the row decides. For a row at index 1 with its top at 100 and a height of 40, a
  // pointer at 119 gives index 1, and one at 120 gives index 2. Indexes count the list as it is
  // shown, with the dragged feature still in it.
  function dragOverFeature(event: DragEvent, index: number) {
    const { top, height } = event.currentTarget.getBoundingClientRect()
    const isLowerHalf = event.clientY >= top + height / 2
    moves.allowDrop(event, { phase: number, index: isLowerHalf ? index + 1 : index })
  }

  // The whole body takes drops, not just the rows: the space around them, or an empty phase,
  // stands for the end of the list. `editable && …` may give false, and spreading false into the
  // props adds nothing.
  return (
    <section
      aria-label={phaseTitle(phase)}
      className={cx(styles.column, dropIndex !== null && styles.target)}
    >
      <PhaseHead phase={phase} begun={begun} editable={editable && !begun} onEdit={onEdit} onAsk={onAsk} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard moves features by their own buttons */}
      <div
        className={styles.body}
        onDragOver={event => moves.allowDrop(event, { phase: number, index: featureIds.length })}
        onDragLeave={({ currentTarget, relatedTarget }) => {
          // The browser also reports a leave when the pointer passes from the body to something
          // inside it, and `contains` filters those out. When the drag leaves the window,
          // `relatedTarget` can be null, which counts as outside. The check of `dropIndex` keeps a
          // column from clearing a drop place that already belongs to another one.
          if (!currentTarget.contains(relatedTarget as Node | null) && dropIndex !== null) moves.leave()
        }}
        onDrop={moves.drop}
      >
        {featureIds.length > 0 ? (
          <ul className={styles.features}>
            {featureIds.map((id, index) => (
              <FeatureRow
                key={id}
                id={id}
                feature={features.get(id)}
                menu={editable && !isFixed(id) && moves.menuOf(id)}
                dragged={id === moves.draggedId}
                line={dropLine(index)}
                onKeyDown={event => moves.moveByKey(event, id)}
                onDragOver={event => dragOverFeature(event, index)}
                {...(editable && !isFixed(id) && moves.dragProps(id))}
              />
            ))}
          </ul>
        ) : (
          <p className={styles.none}>
            {editable && !begun ? 'Drop features here' : 'No features in this phase'}
          </p>
        )}
        <Criteria phase={phase} />
      </div>
    </section>
  )
}

type PhaseHeadProps = Pick<PhaseColumnProps, 'phase' | 'begun' | 'editable' | 'onEdit' | 'onAsk'>

/**
 * `editable` arrives here already false for a phase that has begun, so a lock can't appear
 * together with the menu. The tooltip adds the goal on a second line, or leaves it out when there
 * is none.
 */
function PhaseHead({ phase, begun, editable, onEdit, onAsk }: PhaseHeadProps) {
  const agent = useStageAgent()
  const title = phaseTitle(phase)
  return (
    <header className={styles.head} style={{ borderTopColor: phaseColor(phase) }}>
      <h3 title={[title, phase.goal].filter(Boolean).join('\n')} className={styles.title}>
        {title}
      </h3>
      {editable && (
        <RowMenu label={`Actions for ${title}`}>
          <MenuItem icon={Pencil} label="Edit phase…" onClick={() => onEdit(phase)} />
          <MenuItem
            icon={MessageSquare}
            label={`Ask ${agent.name} to change it`}
            onClick={() => onAsk(phase)}
          />
        </RowMenu>
      )}
      <p className={styles.facts}>
        {weekRange(phase)} · {counted(phase.features.length, 'feature')}
        {phase.edited && <span title="Edited by you"> · edited</span>}
        {begun && (
          <span title="It stays as it is">
            {' · '}
            <Icon icon={Lock} size={11} /> {begun.isMerged ? 'built' : 'being built'}
          </span>
        )}
      </p>
    </header>
  )
}

/**
 * Missing exit criteria are pointed out with "None yet.", while a phase without risks shows
 * nothing about them.
 */
const Criteria = ({ phase: { exitCriteria, risks } }: { phase: CuratedPhase }) => (
  <div className={styles.criteria}>
    <h4 className={styles.caption}>Exit criteria</h4>
    {exitCriteria.length > 0 ? (
      <ul className={styles.lines}>
        {exitCriteria.map((criterion, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: criteria may be alike
          <li key={index}>{criterion}</li>
        ))}
      </ul>
    ) : (
      <p className={styles.muted}>None yet.</p>
    )}
    {risks.length > 0 && (
      <ul aria-label="Risks" className={styles.risks}>
        {risks.map((risk, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: risks may be alike
          <li key={index} className={styles.risk}>
            <Icon icon={TriangleAlert} size={13} className={styles.riskIcon} />
            <span>{risk}</span>
          </li>
        ))}
      </ul>
    )}
  </div>
)
