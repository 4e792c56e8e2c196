/** Keeps the status file, which the maker's other applications read, in step with who is signed in. */
import { useEffect } from 'react'
import type { EcosystemPatch } from '../../../main/core/ecosystem/status'
import { forgetRuns, publishEcosystem } from '../data'
import { useAuth, useWorkspace } from '../session'

const NOTHING: EcosystemPatch = {
  status: 'running',
  message: null,
  highlight: null,
  notifications: 0,
  recent: [],
}

export function EcosystemAuthBridge() {
  const { phase, user } = useAuth()
  const maintenance = user?.accountType === 'maintenance'
  useEffect(() => {
    if (phase === 'unauthenticated') {
      forgetRuns()
      publishEcosystem({ ...NOTHING, maintenance: false })
    } else if (phase === 'unavailable') {
      publishEcosystem({ status: 'error', message: 'Entre de novo na sua conta' })
    } else if (phase === 'authenticated') {
      publishEcosystem(maintenance ? { ...NOTHING, maintenance } : { maintenance })
    }
  }, [phase, maintenance])
  return null
}

/** Without a workspace there is no frame that could say it. */
export function WorkspaceTrouble() {
  const { status, error, current } = useWorkspace()
  const name = current?.name
  const code = status === 'error' ? error?.code : undefined
  useEffect(() => {
    const message = code && TROUBLE[code]?.(name)
    if (message) publishEcosystem({ status: 'error', message })
  }, [code, name])
  return null
}

const TROUBLE: Partial<Record<string, (workspace?: string) => string>> = {
  workspace_access_denied: name => `Você saiu do workspace${name ? ` ${name}` : ''}`,
  forbidden: () => 'Sem permissão neste workspace',
}
