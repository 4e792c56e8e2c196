/** Whether the services can be reached, as the main process sees it. */
import { useEffect, useEffectEvent, useRef } from 'react'
import type { ConnectivityState } from '../../../main/core/bridge/connectivity'
import { followMainProcess, sharedValue, useShared } from './shared-value'

const connectivity = sharedValue<ConnectivityState>(
  { online: true, since: Date.now(), nextCheckAt: null, checking: false },
  () => {
    const bridge = window.plovin?.connectivity
    if (bridge) followMainProcess(bridge.onChange, bridge.get, connectivity.set).catch(() => {})
  },
)

/** The tooltip of what can't be done offline. */
export const NEEDS_CONNECTION = 'Needs an internet connection'

export const useConnectivity = () => useShared(connectivity)

export const isOnline = (): boolean => connectivity.get().online

/** Asks for a check now; its outcome comes as a change. */
export const checkConnectivity = () => {
  window.plovin?.connectivity.check().catch(() => {})
}

/** Calls back whenever the connection returns, for code that isn't a component. The function that it returns ends that. */
export function onReconnect(reconnected: () => void): () => void {
  let wasOnline = connectivity.get().online
  return connectivity.subscribe(() => {
    const { online } = connectivity.get()
    if (online && !wasOnline) reconnected()
    wasOnline = online
  })
}

/** For components: calls back whenever the connection returns, but not for one that was there from the start. */
export function useOnReconnect(reconnected: () => void) {
  const { online } = useConnectivity()
  const wasOnline = useRef(online)
  const callBack = useEffectEvent(reconnected)
  useEffect(() => {
    if (online && !wasOnline.current) callBack()
    wasOnline.current = online
  }, [online])
}
