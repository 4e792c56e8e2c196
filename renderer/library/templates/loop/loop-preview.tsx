/** The loop as its users will meet it: its phases around a ring, where the next iteration begins, and its rules. */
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
  /** Null for who may only read. */
  onEditRules: (() => void) | null
  /** Stands between the picture and the rules: what they follow from. */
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

type Shown = Pick<LoopPreviewProps, 'stages' | 'loop'>

const Rules = memo(({ stages, loop }: Shown) => (
  <ul aria-label="Loop rules" className={styles.rules}>
    {loopRules(stages, loop).map(({ key, value }) => (
      <li key={key + value}>
        <span className={styles.key}>{key}</span>
        <p>{value}</p>
      </li>
    ))}
  </ul>
))

const SIZE = 300
const RADIUS = 88
const ARC = Math.PI * RADIUS * 0.72
const REST = Math.PI * RADIUS * 2

const BADGE = 32
/** Smaller than this, a badge is a dot. */
const WITH_ICON = 18
const BETWEEN_BADGES = 6
/** So many have room for a second line, and so many for a name. */
const ROOM_FOR_COUNTS = 10
const ROOM_FOR_NAMES = 13

interface Station {
  id: string
  name: string
  caption: string
  closes?: true
}

const Ring = memo(function Ring({ stages, loop }: Shown) {
  const stations: Station[] = loop.phases.map(phase => ({
    id: phase.id,
    name: phaseName(phase),
    caption: counted(phase.stageIds.length, 'stage'),
  }))
  const backlog = stages.findIndex(({ id }) => id === backlogStageId(loop, stages))
  const feeds = `feeds ${pad2(Math.max(backlog, 0) + 1)}`
  stations.push({ id: MAINTAIN_NAME, name: MAINTAIN_NAME, caption: feeds, closes: true })

  const places = ringPositions(stations.length, RADIUS)
  const apart = 2 * RADIUS * Math.sin(Math.PI / Math.max(2, stations.length))
  const badge = Math.max(6, Math.min(BADGE, Math.floor(apart) - BETWEEN_BADGES))
  const reentry = stageLabel(stages, loop.reentryStageId)
  const sizes = { height: SIZE, '--badge': `${badge}px` }
  return (
    <div
      role="img"
      aria-label={`${counted(stations.length, 'phase')} around the loop, re-entering at ${reentry}`}
      className={styles.ring}
      style={sizes}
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
      {stations.map(({ id, name, caption, closes }, index) => {
        const { x, y } = places[index]!
        const place = { display: 'contents', '--x': `${x}px`, '--y': `${y}px` }
        return (
          <div key={id} style={place}>
            <span title={name} data-tone={closes ? 'success' : 'accent'} className={styles.badge}>
              {badge >= WITH_ICON && <Icon icon={phaseIcon(name)} size={badge / 2} />}
            </span>
            {stations.length <= ROOM_FOR_NAMES && (
              <span title={name} className={cx(styles.label, styles[sideOf(x, y)])}>
                <span className={styles.name}>{name}</span>
                {stations.length <= ROOM_FOR_COUNTS && <span className={styles.caption}>{caption}</span>}
              </span>
            )}
          </div>
        )
      })}
    </div>
  )
})

/** Where a station's label has room. */
function sideOf(x: number, y: number) {
  if (x > 10) return 'right'
  if (x < -10) return 'left'
  return y < 0 ? 'above' : 'below'
}
