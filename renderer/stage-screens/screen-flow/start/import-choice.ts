/** Where a design is to be imported from, while the user chooses it, and as the main process is told. */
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
  /** The link to a page or frame in Figma, as it was typed. */
  link: string
}

/** The source of the last import. Before the first one, a tool that is ready. */
export function initialChoice({ source, sources }: Pick<Stage04View, 'source' | 'sources'>): ImportChoice {
  const suggestedSource = sources.find(({ ready }) => ready) ?? sources[0]
  return {
    toolId: source?.toolId ?? suggestedSource?.toolId ?? null,
    pen: null,
    link: (source?.toolId === 'figma' && source.link) || '',
  }
}

/** What an import needs to know. Null while the tool isn’t ready, or no document is picked. */
export function inputOf(
  { toolId, pen, link }: ImportChoice,
  options: readonly ImportOption[],
): ImportInput | null {
  if (!options.some(option => option.toolId === toolId && option.ready)) return null
  if (toolId === 'figma') return { toolId, link: link.trim() || null }
  return toolId && pen && { toolId, file: pen.token }
}
