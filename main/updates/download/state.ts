// How far a download is. The states only follow each other in one way: what doesn't fit changes nothing.

import type { DownloadState, UpdateError } from '../records'
import type { InstallPlan } from '../releases'

/** As the screens are told, with what only the updater may know of a verified installer. */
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
  /** An installer that an earlier run has verified. */
  | { type: 'restore'; install: InstallPlan }

/** The same record when the event doesn't apply. */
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
