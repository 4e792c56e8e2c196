/** The names of phases as they are shown, and the icons that fit these names. */
import { ClipboardList, FlaskConical, Hammer, Palette, Rocket, Wrench } from 'lucide-react'
import type { KitIcon } from '../../../ui/kit'

/** The step that closes every loop. It is no phase of the template, so it can't be changed. */
export const MAINTAIN_NAME = 'Maintain'

const ICONS: readonly [RegExp, KitIcon][] = [
  [/plan|discover|premise/i, ClipboardList],
  [/design|visual|screen/i, Palette],
  [/build|implement|mvp/i, Hammer],
  [/test|check|qa/i, FlaskConical],
  [/deploy|release|ship|prod/i, Rocket],
  [/maintain|support/i, Wrench],
]

export const phaseIcon = (name: string): KitIcon =>
  ICONS.find(([words]) => words.test(name))?.[1] ?? ClipboardList

export const phaseName = ({ name }: { name: string }) => name.trim() || 'Untitled phase'
