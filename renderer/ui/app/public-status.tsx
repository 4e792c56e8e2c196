/** Keeps the status file, which the maker's other applications read, in step with who is signed in. */
import { useEffect } from 'react'
import type { EcosystemPatch } from '../../../main/core/ecosystem/status'
import { forgetRuns, publishEcosystem } from '../data'
import { useAuth, useWorkspace } from '../session'

/** Takes what the file says of the user's work out of it. */
const NOTHING_PUBLIC: EcosystemPatch = {
  status: 'running',
  message: null,
  highlight: null,
  notifications: 0,
  recent: [],
}

/** Follows the sign-in, and draws nothing. The texts in the file are in Portuguese. */
export function EcosystemAuthBridge() {
  const { phase, user } = useAuth()
  const isMaintenance = user?.accountType === 'maintenance'
  useEffect(() => {
    if (phase === 'unauthenticated') {
      forgetRuns()
      publishEcosystem({ ...NOTHING_PUBLIC, maintenance: false })
    } else if (phase === 'unavailable') {
      publishEcosystem({ status: 'error', message: 'Entre de novo na sua conta' })
    } else if (phase === 'authenticated') {
      // With any other account, the frame around the screens writes the rest.
      publishEcosystem(isMaintenance ? { ...NOTHING_PUBLIC, maintenance: true } : { maintenance: false })
    }
  }, [phase, isMaintenance])
  return null
}

/** Says why the user has no workspace to work in. While there is one, the frame around the screens writes the file. */
export function WorkspaceTrouble() {
  const { status, error, current } = useWorkspace()
  const name = current?.name
  const code = status === 'error' ? error?.code : undefined
  useEffect(() => {
    const message = code && TROUBLE_TEXTS[code]?.(name)
    if (message) publishEcosystem({ status: 'error', message })
  }, [code, name])
  return null
}

const TROUBLE_TEXTS: Partial<Record<string, (workspace?: string) => string>> = {
  workspace_access_denied: name => (name ? `Você saiu do workspace ${name}` : 'Você saiu do workspace'),
  forbidden: () => 'Sem permissão neste workspace',
}
