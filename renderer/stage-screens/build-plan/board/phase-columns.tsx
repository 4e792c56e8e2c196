/** The phases side by side, each with its features, which the user drags from one to another. */
import { Lock, MessageSquare, Pencil, TriangleAlert } from 'lucide-react'
import { type DragEvent, type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import type { BegunPhase, CuratedPhase, CuratedPlan } from '../../../../main/stages/build/plan/records'
import { counted } from '../../../ui/format'
import { cx, Icon, InlineAlert, MenuItem, RowMenu } from '../../../ui/kit'
import { Pane, useStageAgent } from '../../common'
import { moveTo, type Place, phaseColor, phaseTitle, placeByKey, unplannedWords, weekRange } from '../plan'
import type { LoadedStage05 } from '../use-stage05'
import { FeatureRow } from './feature-row'
import styles from './phase-columns.module.css'
import { UnplannedFeature } from './unplanned-feature'

interface PhaseColumnsProps {
  handle: LoadedStage05
  plan: CuratedPlan
  editable: boolean
  onEditPhase: (phase: CuratedPhase) => void
  onAskPhase: (phase: CuratedPhase) => void
}

export function PhaseColumns({ handle, plan, editable, onEditPhase, onAskPhase }: PhaseColumnsProps) {
  const { phases, unplanned } = plan
  const board = useRef<HTMLDivElement>(null)
  const [drag, setDrag] = useState<string | null>(null)
  const [over, setOver] = useState<Place | null>(null)
  const followed = useRef<string | null>(null)
  const features = new Map(handle.state.features.map(feature => [feature.id, feature]))

  const begunAt = (number: number) => handle.state.begun.find(phase => phase.number === number)
  const isFixed = (id: string, number: number) =>
    begunAt(number)?.features.includes(features.get(id)?.name ?? id) ?? false

  const move = (featureId: string, place: Place) => {
    if (begunAt(place.phase)) return false
    const decision = moveTo(phases, featureId, place)
    if (decision) void handle.decide(decision)
    return decision !== null
  }
  const end = () => {
    setDrag(null)
    setOver(null)
  }
  const press = (event: KeyboardEvent, featureId: string) => {
    if (!event.altKey || !event.key.startsWith('Arrow')) return
    event.preventDefault()
    const place = placeByKey(phases, featureId, event.key)
    if (place && move(featureId, place)) followed.current = featureId
  }
  // A feature that has changed its place is another element there, or one that the browser took the focus from.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a changed plan moves a feature
  useLayoutEffect(() => {
    const id = followed.current
    followed.current = null
    if (id === null) return
    const moved = board.current!.querySelector<HTMLElement>(`[data-feature="${CSS.escape(id)}"] button`)
    moved?.focus()
  }, [phases])

  const draggable = (id: string) =>
    editable && {
      draggable: true,
      onDragStart: (event: DragEvent) => {
        event.dataTransfer.setData('text/plain', id)
        event.dataTransfer.effectAllowed = 'move'
        setDrag(id)
      },
      onDragEnd: end,
    }
  const allow = (event: DragEvent, place: Place) => {
    if (drag === null || begunAt(place.phase)) return
    event.preventDefault()
    event.stopPropagation()
    if (place.phase !== over?.phase || place.index !== over.index) setOver(place)
  }
  const menuOf = (featureId: string) => ({
    phases: phases.filter(phase => !phase.features.includes(featureId) && !begunAt(phase.number)),
    onMove: ({ number, features: held }: CuratedPhase) =>
      move(featureId, { phase: number, index: held.length }),
  })

  return (
    <Pane aria-label="Phases">
      {unplanned.length > 0 && (
        <InlineAlert
          tone="warning"
          title={`${unplannedWords(unplanned.length)}${editable ? ' — drag into a phase:' : ':'}`}
          className={styles.unplanned}
        >
          <ul className={styles.chips}>
            {unplanned.map(id => (
              <UnplannedFeature
                key={id}
                id={id}
                feature={features.get(id)}
                menu={editable && menuOf(id)}
                dragged={id === drag}
                {...draggable(id)}
              />
            ))}
          </ul>
        </InlineAlert>
      )}
      <div ref={board} className={styles.columns}>
        {phases.map(phase => {
          const { number, features: held } = phase
          const target = over?.phase === number ? over.index : null
          const begun = begunAt(number)
          return (
            <section
              key={number}
              aria-label={phaseTitle(phase)}
              className={cx(styles.column, target !== null && styles.target)}
            >
              <PhaseHead
                phase={phase}
                begun={begun}
                editable={editable && !begun}
                onEdit={onEditPhase}
                onAsk={onAskPhase}
              />
              {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard moves features by their own buttons */}
              <div
                className={styles.body}
                onDragOver={event => allow(event, { phase: number, index: held.length })}
                onDragLeave={({ currentTarget, relatedTarget }) => {
                  if (!currentTarget.contains(relatedTarget as Node | null) && target !== null) setOver(null)
                }}
                onDrop={event => {
                  event.preventDefault()
                  if (drag !== null && over) move(drag, over)
                  end()
                }}
              >
                {held.length > 0 ? (
                  <ul className={styles.features}>
                    {held.map((id, index) => (
                      <FeatureRow
                        key={id}
                        id={id}
                        feature={features.get(id)}
                        menu={editable && !isFixed(id, number) && menuOf(id)}
                        dragged={id === drag}
                        line={
                          target === index
                            ? 'above'
                            : target === held.length && index === held.length - 1
                              ? 'below'
                              : null
                        }
                        onKeyDown={event => press(event, id)}
                        onDragOver={event => {
                          const { top, height } = event.currentTarget.getBoundingClientRect()
                          const lower = event.clientY >= top + height / 2
                          allow(event, { phase: number, index: lower ? index + 1 : index })
                        }}
                        {...(!isFixed(id, number) && draggable(id))}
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
        })}
      </div>
    </Pane>
  )
}

interface PhaseHeadProps {
  phase: CuratedPhase
  begun: BegunPhase | undefined
  editable: boolean
  onEdit: (phase: CuratedPhase) => void
  onAsk: (phase: CuratedPhase) => void
}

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
