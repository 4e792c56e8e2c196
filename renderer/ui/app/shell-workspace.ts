/** The workspace that the screens are built for. */
import { useLayoutEffect, useState } from 'react'
import { router } from './router'

/**
 * Follows the current workspace. After a switch the user starts from its projects: what was open belongs to the
 * workspace before. The first workspace leaves the address as it is.
 */
export function useShellWorkspace(workspaceId: string | null): string | null {
  const [shell, setShell] = useState(workspaceId)
  useLayoutEffect(() => {
    if (workspaceId === shell) return
    if (shell === null) return setShell(workspaceId)
    let current = true
    void router.navigate('/projects', { replace: true }).then(() => {
      if (current) setShell(workspaceId)
    })
    return () => {
      current = false
    }
  }, [workspaceId, shell])
  return shell
}
