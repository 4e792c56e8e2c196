/** The workspace that the screens are built for. */
import { useLayoutEffect, useState } from 'react'
import { router } from './router'

/**
 * Follows the current workspace. After a switch the user starts from its projects: what was open belongs to the
 * workspace before. The first workspace leaves the address as it is.
 */
export function useShellWorkspace(workspaceId: string | null): string | null {
  const [shownWorkspace, setShownWorkspace] = useState(workspaceId)
  useLayoutEffect(() => {
    if (workspaceId === shownWorkspace) return
    if (shownWorkspace === null) return setShownWorkspace(workspaceId)
    let isCurrent = true
    void router.navigate('/projects', { replace: true }).then(() => {
      if (isCurrent) setShownWorkspace(workspaceId)
    })
    return () => {
      isCurrent = false
    }
  }, [workspaceId, shownWorkspace])
  return shownWorkspace
}
