/**
 * The brief and the brand kit as the user is changing them. What was typed outlives the screen, and goes when a run has
 * taken it for its inputs; no view that arrives before that replaces it.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { IdentityBrief, Stage03View } from '../../../main/stages/design/identity/records'
import { useDraft } from '../../ui/data'
import { type KitDraft, kitChanged, kitDraftOf, type LogoEntry } from './brand/kit'

interface UnsentInput<T> {
  value: T
  /**
   * Set once the value was sent: the number of the run that had the newest inputs at that time (null: no run had any). As soon as
   * another run has newer ones, the value is among them.
   */
  sentAfter?: number | null
}

/** Keeps what the user has typed until a run has it. `newestInputsRun` is the number of the run that had inputs last. */
function useUnsentInput<T>(key: string, newestInputsRun: number | null, onTaken?: () => void) {
  const [input, setInput] = useDraft<UnsentInput<T> | null>(key, null)
  const isTaken = input?.sentAfter !== undefined && input.sentAfter !== newestInputsRun

  const dropTaken = useEffectEvent(() => {
    if (!isTaken) return
    setInput(null)
    onTaken?.()
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the input is dropped at the moment when a run has taken it
  useEffect(() => dropTaken(), [isTaken])

  return {
    /** Null: the user has changed nothing, so what the stage has is shown. */
    typed: isTaken ? null : (input?.value ?? null),
    /** With null, the screen shows again what the stage has. */
    setTyped: (value: T | null) => setInput(value && { value }),
    markSent: () => input && setInput({ ...input, sentAfter: newestInputsRun }),
  }
}

interface Draft<T> {
  value: T
  /** The value isn’t what the stage has. */
  changed: boolean
  edit: (value: T) => void
  /** To be called when a run has begun with this value: it is dropped once the stage has it, too. */
  markSent: () => void
}

const sameBrief = (one: IdentityBrief, other: IdentityBrief) => JSON.stringify(one) === JSON.stringify(other)

export function useBriefDraft({ projectId, brief, engineRun }: Stage03View): Draft<IdentityBrief> {
  const { typed, setTyped, markSent } = useUnsentInput<IdentityBrief>(`stage03:${projectId}:brief`, engineRun)
  return {
    value: typed ?? brief,
    changed: typed !== null && !sameBrief(typed, brief),
    edit: value => setTyped(sameBrief(value, brief) ? null : value),
    markSent,
  }
}

type Logos = Pick<KitDraft, 'logo' | 'logoDark'>
type LogoName = keyof Logos

/**
 * The part of an edited kit that is stored. Logos are too large for that: those just picked are in `pickedLogos`, and the main
 * process knows them for as long as it runs.
 */
interface TypedKit extends Omit<KitDraft, LogoName> {
  /** The logos that the user has removed, or never had. */
  without: LogoName[]
}

/** By project: the logos that were picked in this window and that no run has had yet. */
const pickedLogos = new Map<string, Partial<Logos>>()
const NAMES: LogoName[] = ['logo', 'logoDark']

export function useKitDraft({ projectId, kit, engineRun }: Stage03View): Draft<KitDraft> {
  const [picked, setPicked] = useState(() => pickedLogos.get(projectId) ?? {})
  const keepPicked = (logos: Partial<Logos>) => {
    pickedLogos.set(projectId, logos)
    setPicked(logos)
  }
  const { typed, setTyped, markSent } = useUnsentInput<TypedKit>(`stage03:${projectId}:kit`, engineRun, () =>
    keepPicked({}),
  )

  const stageKit = kitDraftOf(kit)
  const value = typed ? withLogos(typed, picked, stageKit) : stageKit

  return {
    value,
    changed: typed !== null && kitChanged(value, kit),
    edit({ logo, logoDark, ...fields }) {
      const logos = { logo, logoDark }
      // Only a logo that was just picked has a token.
      const newLogos = NAMES.filter(name => logos[name]?.token)
      keepPicked(Object.fromEntries(newLogos.map(name => [name, logos[name]])))

      const changed = kitChanged({ ...fields, ...logos }, kit)
      setTyped(changed ? { ...fields, without: NAMES.filter(name => !logos[name]) } : null)
    },
    markSent,
  }
}

/** What was typed, with the logos that were just picked, or else those that the stage has and the user hasn’t removed. */
function withLogos({ without, ...fields }: TypedKit, picked: Partial<Logos>, stageKit: Logos): KitDraft {
  const logoOf = (name: LogoName): LogoEntry | null => {
    if (picked[name]) return picked[name]
    return without.includes(name) ? null : stageKit[name]
  }
  return { ...fields, logo: logoOf('logo'), logoDark: logoOf('logoDark') }
}
