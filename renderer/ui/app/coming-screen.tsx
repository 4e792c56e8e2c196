/** Stands in for a screen that isn't built yet, so that every way in the application leads somewhere. */

import { Page } from '../frame/page'
import { EmptyState, type KitIcon } from '../kit'
import styles from './coming-screen.module.css'

export interface ComingScreenProps {
  name: string
  icon: KitIcon
  /** What will be here. */
  purpose: string
}

export const ComingScreen = (screen: ComingScreenProps) => (
  <Page crumbs={[{ label: screen.name }]}>
    <ComingPage {...screen} />
  </Page>
)

/** Within a screen that has a frame of its own. */
export const ComingPage = ({ name, icon, purpose }: ComingScreenProps) => (
  <EmptyState
    icon={icon}
    title={name}
    description={`${purpose} This screen isn’t available yet.`}
    className={styles.middle}
  />
)
