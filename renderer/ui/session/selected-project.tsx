/** The project whose screens are open, remembered for each workspace. */
import { createContext, type ReactNode, useContext, useMemo, useState } from 'react'
import { SELECTED_PROJECT } from '../../../common/projects'
import { keepForGood } from '../data/kept-texts'
import { useWorkspace } from './workspace'

export interface SelectedProject {
  id: string
  name: string
  /** "owner/name"; empty for a project without a repository. */
  repo: string
}

const keyOf = (workspaceId: string | null | undefined) =>
  workspaceId ? `${SELECTED_PROJECT}:${workspaceId}` : SELECTED_PROJECT

function readSelection(key: string): SelectedProject | null {
  try {
    const { id, name, repo = '' } = JSON.parse(localStorage.getItem(key) ?? '{}')
    return id && name ? { id, name, repo } : null
  } catch {
    return null
  }
}

function writeSelection(key: string, project: SelectedProject | null) {
  try {
    keepForGood(key, project && JSON.stringify(project))
  } catch {
    // Without storage the selection lasts as long as the window.
  }
}

/** An earlier version kept one selection for all workspaces: it goes to the one that is opened first. */
function loadSelection(workspaceId: string | null | undefined) {
  const earlier = workspaceId ? readSelection(SELECTED_PROJECT) : null
  if (!earlier) return readSelection(keyOf(workspaceId))
  writeSelection(keyOf(workspaceId), earlier)
  writeSelection(SELECTED_PROJECT, null)
  return earlier
}

/** Selects a project for screens that aren't there yet, as the welcome does before it leads to them. */
export const rememberSelectedProject = (project: SelectedProject, workspaceId: string | null) =>
  writeSelection(keyOf(workspaceId), project)

const isSelectionKey = (key: string) => key === SELECTED_PROJECT || key.startsWith(`${SELECTED_PROJECT}:`)

/** Forgets the selected projects of all workspaces. */
export function forgetSelectedProject() {
  try {
    for (const key of Object.keys(localStorage).filter(isSelectionKey)) keepForGood(key, null)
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
  const [selected, setSelected] = useState(() => loadSelection(workspaceId))
  const selection = useMemo(() => {
    const change = (project: SelectedProject | null) => {
      writeSelection(keyOf(workspaceId), project)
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
