/** One iteration of a loop as a picture: its stages on a ring, how far it has come, and where it goes on. */
import { Calendar, Check, LoaderCircle, Undo2 } from 'lucide-react'
import { restartOf } from '../../../../common/iterations'
import { standingOf } from '../../../../common/whose-turn'
import type { Project, ProjectLoop, Stage } from '../../../../main/session/records'
import { formatDate, pad2 } from '../../../ui/format'
import { cx, Icon, Pill, STAGE_STATUS_LABEL, StatusDot } from '../../../ui/kit'
import {
  currentIteration,
  doneStages,
  loopPercent,
  type NodeTone,
  nextIteration,
  nodeTone,
  phaseOfStage,
} from './loop'
import styles from './loop-canvas.module.css'
import nodeStyles from './node.module.css'
import {
  arcPath,
  CORE_R,
  CX,
  CY,
  GLOW_R,
  labelStyle,
  pctX,
  pctY,
  RADIUS,
  ringPositions,
  sideOf,
  VIEW_H,
  VIEW_W,
} from './ring'

/** With more stages than this, the labels need the room of a large window. */
const MOST_ROOMY_STAGES = 10

interface LoopCanvasProps {
  project: Project & { loop: ProjectLoop }
  /** Sorted by number. */
  stages: readonly Stage[]
  selected: number | null
  onSelect: (stageNumber: number) => void
  /** When the iteration is to be released. */
  targetDate: string | null
}

export function LoopCanvas({ project, stages, selected, onSelect, targetDate }: LoopCanvasProps) {
  const places = ringPositions(stages.length, RADIUS)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a picture with buttons in it is no set of fields
    <div role="group" aria-label="Loop canvas" className={styles.canvas}>
      <div className={cx(styles.view, stages.length > MOST_ROOMY_STAGES && styles.crowded)}>
        <svg aria-hidden viewBox={`0 0 ${VIEW_W} ${VIEW_H}`} className={styles.drawing}>
          <circle cx={CX} cy={CY} r={RADIUS} className={styles.ring} />
          <ProgressArcs
            tones={stages.map(({ status }) => nodeTone(status))}
            angles={places.map(({ angle }) => angle)}
          />
          <circle cx={CX} cy={CY} r={GLOW_R} className={styles.glow} />
          <circle cx={CX} cy={CY} r={CORE_R} className={styles.core} />
        </svg>
        <div className={styles.centre}>
          <span className={styles.iteration}>Iteration {currentIteration(project)}</span>
          <span className={styles.percent}>{loopPercent(stages)}%</span>
          <span className={styles.count}>
            {doneStages(stages)} of {stages.length} stages
          </span>
          <Pill size="sm" icon={Calendar}>
            Release · {formatDate(targetDate)}
          </Pill>
        </div>
        {stages.map((stage, index) => (
          <StageNode
            key={stage.number}
            stage={stage}
            phase={phaseOfStage(project.loop, stage.number)?.name ?? ''}
            x={CX + places[index]!.x}
            y={CY + places[index]!.y}
            selected={stage.number === selected}
            onSelect={() => onSelect(stage.number)}
          />
        ))}
      </div>
      <div className={styles.foot}>
        <ul aria-label="Legend" className={styles.legend}>
          <li>
            <StatusDot tone="success">Done</StatusDot>
          </li>
          <li>
            <StatusDot tone="accent" pulse="notice">
              Running
            </StatusDot>
          </li>
          <li>
            <StatusDot tone="neutral" className={styles.queued}>
              Queued
            </StatusDot>
          </li>
        </ul>
        <span className={styles.again}>
          <Icon icon={Undo2} />
          Stage {Math.max(0, ...stages.map(({ number }) => number))} ships, iteration {nextIteration(project)}{' '}
          starts again at {pad2(restartOf(project.loop, stages))}
        </span>
      </div>
    </div>
  )
}

const REACHED: readonly NodeTone[] = ['done', 'running', 'review']

/**
 * The part of the ring that is behind the iteration: an arc from each stage that is done to the next one, if that has been
 * reached. The last stage leads to the first.
 */
function ProgressArcs({ tones, angles }: { tones: readonly NodeTone[]; angles: readonly number[] }) {
  if (tones.length < 2) return null
  return tones.map((tone, index) => {
    const nextIndex = (index + 1) % tones.length
    const nextTone = tones[nextIndex]!
    if (tone !== 'done' || !REACHED.includes(nextTone)) return null
    return (
      <path
        key={angles[index]}
        d={arcPath(CX, CY, RADIUS, angles[index]!, angles[nextIndex]!)}
        className={cx(styles.arc, nextTone !== 'done' && styles.dashed)}
      />
    )
  })
}

interface StageNodeProps {
  stage: Stage
  phase: string
  /** The centre of the stage's circle, in the units of the drawing. */
  x: number
  y: number
  selected: boolean
  onSelect: () => void
}

function StageNode({ stage, phase, x, y, selected, onSelect }: StageNodeProps) {
  const status = standingOf(stage)
  const tone = nodeTone(status)
  const label = `${pad2(stage.number)} · ${stage.name}`

  const centre = { left: pctX(x), top: pctY(y) }
  const side = sideOf(x, y)
  const labelEdges = labelStyle(side, x, y)
  // In a small window, the name breaks before it leaves the picture.
  const inset = side === 'right' ? labelEdges.left : labelEdges.right
  const maxWidth = inset && `calc(100% - ${inset} - 6px)`

  return (
    <>
      {tone === 'running' && <span style={centre} className={styles.halo} />}
      <button
        type="button"
        title={label}
        aria-label={`${label} · ${STAGE_STATUS_LABEL[status]}`}
        aria-pressed={selected}
        data-status={status}
        style={centre}
        className={cx(styles.node, nodeStyles.node, nodeStyles[tone])}
        onClick={onSelect}
      >
        <NodeSign tone={tone} number={stage.number} />
      </button>
      {/* The label can be clicked, too. Keyboards and screen readers have the button. */}
      <span
        aria-hidden
        style={{ ...labelEdges, maxWidth }}
        className={cx(styles.label, styles[side], selected && styles.chosen)}
        onClick={onSelect}
      >
        <span className={styles.phase}>{phase}</span>
        <span>{label}</span>
      </span>
    </>
  )
}

function NodeSign({ tone, number }: { tone: NodeTone; number: number }) {
  if (tone === 'done') return <Icon icon={Check} size={16} />
  if (tone === 'running') return <Icon icon={LoaderCircle} size={16} className={styles.spin} />
  return pad2(number)
}
