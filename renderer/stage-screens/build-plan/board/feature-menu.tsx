/** The menu of a feature in the plan: it describes the feature, and offers the phases that it can be moved to. */
import { CornerDownRight } from 'lucide-react'
import type { ComponentProps } from 'react'
import type { CuratedPhase, ScopeFeature } from '../../../../main/stages/build/plan/records'
import { Menu, MenuItem, MenuSeparator } from '../../../ui/kit'
import { phaseTitle } from '../plan'
import styles from './feature-menu.module.css'

export interface Moves {
  /** The phases that the feature can be moved to. */
  phases: CuratedPhase[]
  onMove: (phase: CuratedPhase) => void
}

interface FeatureMenuProps extends Moves, Omit<ComponentProps<'button'>, 'onClick'> {
  feature: ScopeFeature | undefined
}

/** All other props go to the button that opens the menu. */
export const FeatureMenu = ({ feature, phases, onMove, ...button }: FeatureMenuProps) => (
  <Menu
    trigger={({ open, toggle }) => (
      <button {...button} type="button" aria-haspopup="menu" aria-expanded={open} onClick={toggle} />
    )}
  >
    {close => (
      <>
        {feature && <FeatureDetails feature={feature} />}
        {feature && phases.length > 0 && <MenuSeparator />}
        {phases.map(phase => (
          <MenuItem
            key={phase.number}
            icon={CornerDownRight}
            label={`Move to ${phaseTitle(phase)}`}
            onClick={() => {
              close()
              onMove(phase)
            }}
          />
        ))}
      </>
    )}
  </Menu>
)

function FeatureDetails({ feature: { name, description, priority, effort } }: { feature: ScopeFeature }) {
  const facts = [priority, effort && `effort ${effort}`].filter(Boolean).join(' · ')
  return (
    <div className={styles.details}>
      <strong className={styles.name}>{name}</strong>
      {description && <p className={styles.description}>{description}</p>}
      {facts && <p className={styles.facts}>{facts}</p>}
    </div>
  )
}
