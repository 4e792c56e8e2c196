/** Whether a person still has the welcome before them on this computer, and how far they have come. */
import { useEffect, useState } from 'react'
import type { OnboardingState } from '../../../main/pipeline/onboarding/state'
import { hasOpenedProject } from '../../ui/session'
import { fresh } from './steps'

interface Onboarding {
  status: 'loading' | 'wizard' | 'done'
  state: OnboardingState
  /** Keeps the record, whether or not it reaches the disk. */
  save: (next: OnboardingState) => void
}

interface Held {
  userId: string | null
  /** Null while it is read; undefined when it can't be, and the person goes on without it. */
  state: OnboardingState | null | undefined
}

const bridge = () => window.plovin?.onboarding

/** Who has worked here before there was a welcome needs none. */
async function read(userId: string): Promise<OnboardingState> {
  const stored = await bridge()!.get(userId)
  if (stored || !hasOpenedProject()) return stored ?? fresh()
  const finished = { ...fresh(), finishedAt: new Date().toISOString() }
  void keep(userId, finished)
  return finished
}

const keep = (userId: string, state: OnboardingState) =>
  bridge()
    ?.save(userId, state)
    .catch(() => {})

export function useOnboarding(userId: string | null): Onboarding {
  const [held, setHeld] = useState<Held>({ userId: null, state: null })
  useEffect(() => {
    if (!userId) return
    let current = true
    const take = (state: OnboardingState | undefined) => {
      if (current) setHeld({ userId, state })
    }
    read(userId).then(take, () => take(undefined))
    return () => {
      current = false
    }
  }, [userId])

  const state = held.userId === userId ? held.state : null
  return {
    status: state === null ? 'loading' : !state || state.finishedAt ? 'done' : 'wizard',
    state: state ?? fresh(),
    save(next) {
      setHeld({ userId, state: next })
      if (userId) void keep(userId, next)
    },
  }
}
