/** The project whose screens are open, remembered for each workspace. */
import { createContext, type ReactNode, useContext, useMemo, useState } from 'react'
import { useWorkspace } from './workspace'

export interface SelectedProject {
  id: string
  name: string
  /** "owner/name"; empty without one. */
  repo: string
}

const KEY = 'plovin:selected-project'
const keyOf = (workspaceId: string | null | undefined) => (workspaceId ? `${KEY}:${workspaceId}` : KEY)

function read(key: string): SelectedProject | null {
  try {
    const { id, name, repo = '' } = JSON.parse(localStorage.getItem(key) ?? '{}')
    return id && name ? { id, name, repo } : null
  } catch {
    return null
  }
}

function write(key: string, project: SelectedProject | null) {
  try {
    if (project) localStorage.setItem(key, JSON.stringify(project))
    else localStorage.removeItem(key)
  } catch {
    // Without storage the selection lasts as long as the window.
  }
}

/** An earlier version kept one selection for all workspaces: it goes to the one that is opened first. */
function load(workspaceId: string | null | undefined) {
  const earlier = workspaceId ? read(KEY) : null
  if (!earlier) return read(keyOf(workspaceId))
  write(keyOf(workspaceId), earlier)
  write(KEY, null)
  return earlier
}

/** For a project that is opened before the screens are there. */
export const rememberSelectedProject = (project: SelectedProject, workspaceId: string | null) =>
  write(keyOf(workspaceId), project)

/** In all workspaces. */
export function forgetSelectedProject() {
  try {
    for (const key of Object.keys(localStorage)) {
      if (key === KEY || key.startsWith(`${KEY}:`)) localStorage.removeItem(key)
    }
  } catch {
    // Nothing was kept either.
  }
}

interface Selection {
  selected: SelectedProject | null
  select: (project: SelectedProject) => void
  clear: () => void
}

const SelectionContext = createContext<Selection | null>(null)

export function SelectedProjectProvider({ children }: { children: ReactNode }) {
  const workspaceId = useWorkspace().me?.workspace?.id
  const [selected, setSelected] = useState(() => load(workspaceId))
  const selection = useMemo(() => {
    const change = (project: SelectedProject | null) => {
      write(keyOf(workspaceId), project)
      setSelected(project)
    }
    return { selected, select: change, clear: () => change(null) }
  }, [selected, workspaceId])
  return <SelectionContext value={selection}>{children}</SelectionContext>
}

export function useSelectedProject(): Selection {
  const selection = useContext(SelectionContext)
  if (!selection) throw new Error('useSelectedProject must be used within SelectedProjectProvider')
  return selection
}
