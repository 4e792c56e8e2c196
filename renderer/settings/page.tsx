/** The frame of every settings page, and the way for its main buttons into the top bar. */
import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { useOutletContext } from 'react-router'
import { PageHeader } from '../ui/kit'
import styles from './page.module.css'

export interface SettingsOutlet {
  /** The element in the top bar that takes a page's buttons. Null until the bar is drawn. */
  actionsSlot: HTMLElement | null
}

/** The place in the top bar for a page's main buttons. */
const useSettingsActionsSlot = () => useOutletContext<SettingsOutlet>().actionsSlot

/** Draws a page's main buttons in the top bar. */
export function SettingsActions({ children }: { children: ReactNode }) {
  const actionsSlot = useSettingsActionsSlot()
  return actionsSlot && createPortal(children, actionsSlot)
}

interface SettingsPageProps {
  title: string
  subtitle: string
  aside?: ReactNode
  children: ReactNode
}

export const SettingsPage = ({ children, ...header }: SettingsPageProps) => (
  <div className={styles.page}>
    <PageHeader {...header} />
    {children}
  </div>
)
