/** Where a design is to be imported from, as the user chooses it. */
import type {
  DesignTool,
  ImportInput,
  ImportOption,
  Stage04View,
} from '../../../../main/stages/design/screen-flow/records'
import type { PickedPen } from '../use-stage04'

export interface ImportChoice {
  toolId: DesignTool | null
  pen: PickedPen | null
  /** As it was typed. */
  link: string
}

export const initialChoice = ({
  source,
  sources,
}: Pick<Stage04View, 'source' | 'sources'>): ImportChoice => ({
  toolId: source?.toolId ?? (sources.find(({ ready }) => ready) ?? sources[0])?.toolId ?? null,
  pen: null,
  link: (source?.toolId === 'figma' && source.link) || '',
})

/** Null: something is missing. */
export function inputOf(
  { toolId, pen, link }: ImportChoice,
  options: readonly ImportOption[],
): ImportInput | null {
  if (!options.some(option => option.toolId === toolId && option.ready)) return null
  if (toolId === 'figma') return { toolId, link: link.trim() || null }
  return toolId && pen && { toolId, file: pen.token }
}
