/**
 * The brief and the brand kit as the user is changing them. What was typed outlives the screen, and goes when a run has
 * taken it for its inputs; no view that arrives before that replaces it.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { IdentityBrief, Stage03View } from '../../../main/stages/design/identity/records'
import { useDraft } from '../../ui/data'
import { type KitDraft, kitChanged, kitDraftOf, type LogoEntry } from './brand/kit'

interface Typed<T> {
  value: T
  /** Once it was sent: the run that had the newest inputs then. The next one has these. */
  sentAfter?: number | null
}

function useTyped<T>(key: string, inputsOf: number | null, onTaken?: () => void) {
  const [typed, setTyped] = useDraft<Typed<T> | null>(key, null)
  const taken = typed?.sentAfter !== undefined && typed.sentAfter !== inputsOf
  const drop = useEffectEvent(() => {
    if (!taken) return
    setTyped(null)
    onTaken?.()
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: once it is taken
  useEffect(() => drop(), [taken])
  return {
    typed: taken ? null : (typed?.value ?? null),
    /** Null: as the stage has it. */
    set: (value: T | null) => setTyped(value && { value }),
    sent: () => typed && setTyped({ ...typed, sentAfter: inputsOf }),
  }
}

export interface Draft<T> {
  value: T
  /** The value isn’t what the stage has. */
  changed: boolean
  edit: (value: T) => void
  /** A run begins with it. */
  sent: () => void
}

const sameBrief = (one: IdentityBrief, other: IdentityBrief) => JSON.stringify(one) === JSON.stringify(other)

export function useBriefDraft({ projectId, brief, engineRun }: Stage03View): Draft<IdentityBrief> {
  const { typed, set, sent } = useTyped<IdentityBrief>(`stage03:${projectId}:brief`, engineRun)
  return {
    value: typed ?? brief,
    changed: typed !== null && !sameBrief(typed, brief),
    edit: value => set(sameBrief(value, brief) ? null : value),
    sent,
  }
}

type Logos = Pick<KitDraft, 'logo' | 'logoDark'>
type LogoName = keyof Logos

/** What is kept of it: a logo is large, and the main process knows a picked one for as long as it runs. */
interface TypedKit extends Omit<KitDraft, LogoName> {
  /** Without the logo that the stage has. */
  without: LogoName[]
}

/** By project: the logos that were picked in this window and that no run has had yet. */
const pickedLogos = new Map<string, Partial<Logos>>()
const NAMES: LogoName[] = ['logo', 'logoDark']

export function useKitDraft({ projectId, kit, engineRun }: Stage03View): Draft<KitDraft> {
  const [picked, setPicked] = useState(() => pickedLogos.get(projectId) ?? {})
  const pick = (logos: Partial<Logos>) => {
    pickedLogos.set(projectId, logos)
    setPicked(logos)
  }
  const { typed, set, sent } = useTyped<TypedKit>(`stage03:${projectId}:kit`, engineRun, () => pick({}))
  const known = kitDraftOf(kit)
  const logoOf = (name: LogoName): LogoEntry | null =>
    picked[name] ?? (typed?.without.includes(name) ? null : known[name])
  const { without: _, ...rest } = typed ?? { ...known, without: [] }
  const value = typed ? { ...rest, logo: logoOf('logo'), logoDark: logoOf('logoDark') } : known
  return {
    value,
    changed: typed !== null && kitChanged(value, kit),
    edit({ logo, logoDark, ...fields }) {
      const logos = { logo, logoDark }
      pick(Object.fromEntries(NAMES.filter(name => logos[name]?.token).map(name => [name, logos[name]])))
      const changed = kitChanged({ ...fields, ...logos }, kit)
      set(changed ? { ...fields, without: NAMES.filter(name => !logos[name]) } : null)
    },
    sent,
  }
}
