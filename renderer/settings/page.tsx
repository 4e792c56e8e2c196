/** What every settings page is made with: its frame, and the way for its main buttons into the top bar. */
import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { useOutletContext } from 'react-router'
import { PageHeader } from '../ui/kit'
import styles from './page.module.css'

export interface SettingsOutlet {
  /** Null until the top bar is there. */
  actionsSlot: HTMLElement | null
}

const useSettingsActionsSlot = () => useOutletContext<SettingsOutlet>().actionsSlot

export function SettingsActions({ children }: { children: ReactNode }) {
  const slot = useSettingsActionsSlot()
  return slot && createPortal(children, slot)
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
