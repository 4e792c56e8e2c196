// How far a download is. Each event leads from one state to the next.
// An event that doesn't fit the present state changes nothing.

import type { DownloadState, UpdateError } from '../records'
import type { InstallPlan } from '../releases'

/** The state that the screens get. For a verified installer it also has what only the updater may know. */
export type DownloadProgress =
  Exclude<DownloadState, { status: 'ready' }> | { status: 'ready'; version: string; install: InstallPlan }

export type DownloadEvent =
  | { type: 'start'; version: string; totalBytes: number | null; at: string }
  | { type: 'progress'; receivedBytes: number; totalBytes?: number | null }
  | { type: 'downloaded'; receivedBytes: number }
  | { type: 'verified'; install: InstallPlan }
  | { type: 'fail'; error: UpdateError }
  | { type: 'cancel' }
  | { type: 'reset' }
  /** The last run of the application has left a verified installer. */
  | { type: 'restore'; install: InstallPlan }

/** Answers the same record when the event doesn't fit. */
export function nextDownloadState(state: DownloadProgress, event: DownloadEvent): DownloadProgress {
  switch (event.type) {
    case 'start': {
      if (state.status !== 'idle' && state.status !== 'failed') return state
      const { version, totalBytes, at: startedAt } = event
      const percent = percentOf(0, totalBytes)
      return { status: 'downloading', version, receivedBytes: 0, totalBytes, percent, startedAt }
    }
    case 'progress': {
      if (state.status !== 'downloading') return state
      const { receivedBytes, totalBytes = state.totalBytes } = event
      return { ...state, receivedBytes, totalBytes, percent: percentOf(receivedBytes, totalBytes) }
    }
    case 'downloaded':
      if (state.status !== 'downloading') return state
      return { status: 'verifying', version: state.version, receivedBytes: event.receivedBytes }
    case 'verified':
      if (state.status !== 'verifying' || state.version !== event.install.version) return state
      return readyWith(event.install)
    case 'fail':
      if (state.status === 'idle' || state.status === 'failed') return state
      return { status: 'failed', version: state.version, error: event.error }
    case 'cancel':
      return state.status === 'downloading' || state.status === 'verifying' ? { status: 'idle' } : state
    case 'reset':
      return state.status === 'ready' || state.status === 'failed' ? { status: 'idle' } : state
    case 'restore':
      return state.status === 'idle' ? readyWith(event.install) : state
  }
}

const readyWith = (install: InstallPlan): DownloadProgress => ({
  status: 'ready',
  version: install.version,
  install,
})

const percentOf = (received: number, total: number | null): number | null =>
  total ? Math.min(100, Math.max(0, Math.floor((received / total) * 100))) : null
