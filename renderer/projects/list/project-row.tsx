/** A project in the list. Its columns start at the same place in every row. */
import { Ellipsis } from 'lucide-react'
import { memo } from 'react'
import type { ProjectCard } from '../../../main/session/records'
import { shortRepo } from '../../ui/format'
import { Badge, Button, cx, Pill, StageProgress } from '../../ui/kit'
import { type CardView, segmentsOf } from './card-view'
import styles from './projects-screen.module.css'

/**
 * Measured from the upper left corner of the visible window, not of the page: both places that
 * make one use such coordinates, so scrolling needs no correction.
 */
export interface Point {
  x: number
  y: number
}

export interface ProjectListCardProps {
  card: ProjectCard
  view: CardView
  onAction: (card: ProjectCard, to: string) => void
  /** Asks for the menu at this point of the window. */
  onMenu: (card: ProjectCard, point: Point) => void
}

/**
 * `memo` compares the props by identity. It spares a row only while the list hands over the same
 * card, the same view and the same handlers, which is why the views are kept per card there. A
 * handler made anew on each render would have every row drawn again.
 */
export const ProjectListCard = memo(function ProjectListCard({
  card,
  view,
  onAction,
  onMenu,
}: ProjectListCardProps) {
  const { name, description, repository } = card
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: a press beside the buttons does what the menu's first entry does
    <li
      className={cx(styles.row, view.status === 'failed' && styles.failed)}
      onClick={event => {
        // Marking text with the mouse ends in a click as well. Without this check, nobody could
        // copy a repository's name without leaving the list.
        const hasMarkedText = !getSelection()?.isCollapsed
        // A press on a button bubbles up to the row. Without this check "Open stage 08" would also
        // ask for the pipeline. The target may be the label or icon inside the button, hence
        // `closest`.
        const isOnButton = (event.target as Element).closest('button') !== null
        if (!hasMarkedText && !isOnButton) onAction(card, '/pipeline')
      }}
      onContextMenu={event => {
        // Keeps the platform's own context menu from showing over this one.
        event.preventDefault()
        onMenu(card, { x: event.clientX, y: event.clientY })
      }}
    >
      <div>
        <h2 className={styles.name}>{name}</h2>
        {description && (
          <p title={description} className={styles.description}>
            {description}
          </p>
        )}
        <p title={repository} className={styles.repository}>
          {shortRepo(repository)}
        </p>
      </div>
      <div className={styles.standing}>
        <div className={styles.stage}>
          <span title={view.stageLabel} className={styles.stageLabel}>
            {view.stageLabel}
          </span>
          {card.pipelineKind === 'loop' && (
            <Pill tone="outline" size="sm">
              Iteration {card.iteration || 1}
            </Pill>
          )}
          <Badge status={view.status} />
        </div>
        <StageProgress fluid stages={segmentsOf(card)} />
      </div>
      <div className={styles.news}>
        <p title={view.line} className={cx(styles.line, view.lineTone === 'danger' && styles.danger)}>
          {withWholeTime(view.line)}
        </p>
        <p title={view.detail} className={styles.detail}>
          {view.detail}
        </p>
      </div>
      <Button
        variant={view.action.variant}
        title={view.action.label}
        className={styles.action}
        onClick={() => onAction(card, view.action.to)}
      >
        <span className={styles.actionLabel}>{view.action.label}</span>
      </Button>
      <Button
        variant="ghost"
        size="sm"
        icon={Ellipsis}
        aria-label={`More actions for ${name}`}
        aria-haspopup="menu"
        className={styles.more}
        onClick={event => {
          // Opens at the button's lower right corner rather than at the pointer, since a press
          // from the keyboard has no useful pointer position.
          const { right, bottom } = event.currentTarget.getBoundingClientRect()
          onMenu(card, { x: right, y: bottom })
        }}
      />
    </li>
  )
})

/** Lets "Run #12 in progress · 4 min ago" break before the time, and never within it. */
const withWholeTime = (line: string) =>
  line.replace(/· [\w, ]+$/, time => `· ${time.slice(2).replaceAll(' ', '\u00a0')}`)
