/** The logos that there are to choose from, and what is being done to them. */
import { LoaderCircle, Square } from 'lucide-react'
import type { ShownDirection, Stage03View } from '../../../../main/stages/design/identity/records'
import { Button, cx, Icon } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import type { LoadedStage03 } from '../use-stage03'
import { DirectionCard } from './direction-card'
import styles from './directions.module.css'

/** Whether the only direction is the logo that the user has uploaded. */
export const isOwnLogo = (directions: readonly Pick<ShownDirection, 'imageBy'>[]) =>
  directions.length === 1 && directions[0]?.imageBy === 'upload'

interface LogoDirectionsProps {
  handle: LoadedStage03
  /** The name of whoever is at work. */
  who: string
  editable: boolean
}

export function LogoDirections({ handle, who, editable }: LogoDirectionsProps) {
  const { directions, selected, working } = handle.state
  return (
    <>
      {working && <Working handle={handle} who={who} />}
      <ul aria-label="Logo directions" className={cx(styles.directions, isOwnLogo(directions) && styles.own)}>
        {/* Work that names no direction makes all of them anew, so all are locked. */}
        {directions.map(direction => (
          <DirectionCard
            key={direction.id}
            direction={direction}
            selected={selected === direction.id}
            locked={working !== null && (working.direction ?? direction.id) === direction.id}
            selectable={editable}
            onSelect={() => void handle.decide({ kind: 'select', directionId: direction.id })}
          />
        ))}
      </ul>
    </>
  )
}

function workingHeadline({ working }: Stage03View, who: string): string {
  if (working?.task === 'complete') return `${who} is completing your brand`
  if (working?.task === 'as_is') return 'Plovin is preparing your brand'
  if (working?.direction) return `${who} is refining direction ${working.direction}`
  if (working?.regenerating) return `${who} is redoing the directions`
  return `${who} is designing three logo directions`
}

function Working({ handle, who }: Pick<LogoDirectionsProps, 'handle' | 'who'>) {
  const activity = handle.state.working?.activity || 'Working…'
  return (
    <div className={styles.working}>
      <Icon icon={LoaderCircle} className={styles.spin} />
      <strong className={styles.headline}>{workingHeadline(handle.state, who)}</strong>
      <span role="status" title={activity} className={styles.activity}>
        {activity}
      </span>
      {/* A remembered view is from an earlier visit: nobody knows yet whether the work still goes on. */}
      {!handle.remembered && (
        <StageActionsGuard>
          <Button size="sm" icon={Square} title="Stop the generation" onClick={handle.cancel}>
            Stop
          </Button>
        </StageActionsGuard>
      )}
    </div>
  )
}
