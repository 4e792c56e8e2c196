// The application's one window.

import type { ShellWindow } from '../../shell/types'
import { shell } from '../shell'
import { watchRenderer } from './watchdog'

export interface WindowSetup {
  /** The folder of the renderer's built files. */
  files: string
  /** The development server that stands in for the files. */
  devServer: string | null
  /** The window works without being seen, as tests want it. */
  background: boolean
}

export function createWindow({ files, devServer }: WindowSetup): ShellWindow {
  const window = shell().windows.create({
    width: 1440,
    height: 900,
    minWidth: 1120,
    minHeight: 720,
    background: '#0B1220',
    files,
    devServer,
  })
  watchRenderer(window)
  return window
}

/** For a second start of the application and for links that arrive. */
export async function showWindow(setup: WindowSetup): Promise<void> {
  if (setup.background) return
  const window = await bringForward()
  if (!window && shell().app.isReady()) createWindow(setup)
}

/** The window that the user looks at; null when they are in another application. */
export function windowInFront(): ShellWindow | null {
  const window = shell().windows.focused()
  return window?.isVisible() && !window.isMinimized() ? window : null
}

/** Restores, shows and focuses the window; null when none is open. */
export async function bringForward(): Promise<ShellWindow | null> {
  const window = shell().windows.all()[0] ?? null
  await window?.bringForward()
  return window
}
