/** Shows what the loop will do: its phases around a ring, where the next iteration begins, and its rules. */
import { Pencil } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import type { TemplateLoop, TemplateStage } from '../../../../main/session/records'
import { ringPositions } from '../../../projects/pipeline/loop/ring'
import { backlogStageId, loopRules, stageLabel } from '../../../projects/template-model'
import { counted, pad2 } from '../../../ui/format'
import { Button, cx, Icon, Pane, PaneBody, PaneHead } from '../../../ui/kit'
import styles from './loop-preview.module.css'
import { MAINTAIN_NAME, phaseIcon, phaseName } from './phase-icon'

interface LoopPreviewProps {
  stages: readonly TemplateStage[]
  loop: TemplateLoop
  /** Null when the user may only read. */
  onEditRules: (() => void) | null
  /** The loop's settings. They stand between the picture and the rules. */
  children?: ReactNode
  className?: string
}

export const LoopPreview = ({ stages, loop, onEditRules, children, className }: LoopPreviewProps) => (
  <Pane aria-label="How the loop closes" className={className}>
    <PaneHead title="How the loop closes">
      {onEditRules && (
        <Button variant="ghost" size="sm" icon={Pencil} onClick={onEditRules}>
          Edit rules
        </Button>
      )}
    </PaneHead>
    <PaneBody flush className={styles.body}>
      <Ring stages={stages} loop={loop} />
      {children}
      <Rules stages={stages} loop={loop} />
    </PaneBody>
  </Pane>
)

type LoopProps = Pick<LoopPreviewProps, 'stages' | 'loop'>

const Rules = memo(({ stages, loop }: LoopProps) => (
  <ul aria-label="Loop rules" className={styles.rules}>
    {loopRules(stages, loop).map(({ key, value }) => (
      <li key={key + value}>
        <span className={styles.key}>{key}</span>
        <p>{value}</p>
      </li>
    ))}
  </ul>
))

/** All in pixels. The picture is a square of this size. */
const SIZE = 300
const RADIUS = 88
/** The colored part of the ring, and a gap that is long enough for all of the rest. */
const ARC = Math.PI * RADIUS * 0.72
const REST = Math.PI * RADIUS * 2

/** The diameter of the badges that stand for the phases. With many phases, they are smaller. */
const MAX_BADGE = 32
/** A smaller badge has no icon. */
const MIN_BADGE_WITH_ICON = 18
const BETWEEN_BADGES = 6
/** With more phases than this, there is no room for captions, or not even for names. */
const MOST_WITH_CAPTION = 10
const MOST_WITH_NAME = 13

/** A phase as it stands on the ring. */
interface Station {
  id: string
  name: string
  caption: string
  /** Set for the step that closes the loop after its phases. */
  closesLoop?: true
}

function stationsOf({ stages, loop }: LoopProps): Station[] {
  const phases = loop.phases.map(phase => ({
    id: phase.id,
    name: phaseName(phase),
    caption: counted(phase.stageIds.length, 'stage'),
  }))
  const backlogId = backlogStageId(loop, stages)
  const backlogIndex = stages.findIndex(({ id }) => id === backlogId)
  const caption = `feeds ${pad2(Math.max(backlogIndex, 0) + 1)}`
  return [...phases, { id: MAINTAIN_NAME, name: MAINTAIN_NAME, caption, closesLoop: true }]
}

const Ring = memo(function Ring({ stages, loop }: LoopProps) {
  const stations = stationsOf({ stages, loop })
  const positions = ringPositions(stations.length, RADIUS)
  const distance = 2 * RADIUS * Math.sin(Math.PI / Math.max(2, stations.length))
  const badgeSize = Math.max(6, Math.min(MAX_BADGE, Math.floor(distance) - BETWEEN_BADGES))
  const ringStyle = { height: SIZE, '--badge': `${badgeSize}px` }
  const reentry = stageLabel(stages, loop.reentryStageId)
  return (
    <div
      role="img"
      aria-label={`${counted(stations.length, 'phase')} around the loop, re-entering at ${reentry}`}
      className={styles.ring}
      style={ringStyle}
    >
      <svg viewBox={`${-SIZE / 2} ${-SIZE / 2} ${SIZE} ${SIZE}`} width={SIZE} height={SIZE} aria-hidden>
        <circle r={RADIUS} className={styles.line} />
        <circle r={RADIUS} strokeDasharray={`${ARC} ${REST}`} className={cx(styles.line, styles.arc)} />
      </svg>
      <div className={styles.centre}>
        <span className={styles.overline}>Re-enters at</span>
        <span title={reentry} className={styles.reentry}>
          {reentry}
        </span>
        <span className={styles.caption}>
          {loop.trigger === 'manual' ? 'when you start it' : `after stage ${pad2(stages.length)} ships`}
        </span>
      </div>
      {stations.map(({ id, name, caption, closesLoop }, index) => {
        const { x, y } = positions[index]!
        const stationStyle = { display: 'contents', '--x': `${x}px`, '--y': `${y}px` }
        return (
          <div key={id} style={stationStyle}>
            <span title={name} data-tone={closesLoop ? 'success' : 'accent'} className={styles.badge}>
              {badgeSize >= MIN_BADGE_WITH_ICON && <Icon icon={phaseIcon(name)} size={badgeSize / 2} />}
            </span>
            {stations.length <= MOST_WITH_NAME && (
              <span title={name} className={cx(styles.label, styles[sideOf(x, y)])}>
                <span className={styles.name}>{name}</span>
                {stations.length <= MOST_WITH_CAPTION && <span className={styles.caption}>{caption}</span>}
              </span>
            )}
          </div>
        )
      })}
    </div>
  )
})

/** The side of a station on which its label has room. */
function sideOf(x: number, y: number) {
  if (x > 10) return 'right'
  if (x < -10) return 'left'
  return y < 0 ? 'above' : 'below'
}
