/** Stands in place of a list that isn't loaded: it is still loading, has failed, or waits for the connection. */
import type { ReactNode } from 'react'
import { type Loaded, useConnectivity } from '../../ui/data'
import { InlineAlert, Loading } from '../../ui/kit'
import styles from './not-loaded.module.css'

export const WAITING = 'Waiting for the connection…'

interface NotLoadedProps extends Pick<Loaded<unknown>, 'loading' | 'error'> {
  /** What is said while it loads. */
  children: ReactNode
}

export function NotLoaded({ loading, error, children }: NotLoadedProps) {
  const { online } = useConnectivity()
  if (!online) return <p className={styles.waiting}>{WAITING}</p>
  return loading ? <Loading>{children}</Loading> : <InlineAlert tone="danger">{error}</InlineAlert>
}
