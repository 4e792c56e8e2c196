/** What coding agents need from Ollama besides a model, and how the user sets that up. */
import type { OllamaAccess } from '../../../../common/connections'
import { counted } from '../../../ui/format'
import { ExternalLink, Note } from '../pieces'

export const PULL_HINT = 'ollama pull qwen3-coder'

const CONTEXT_DOCS = 'https://docs.ollama.com/context-length'

/** In tokens. With a shorter context, Ollama cuts off the beginning of what an agent was told. */
const MIN_CONTEXT = 32_768

type ContextFacts = Pick<OllamaAccess, 'local' | 'effective' | 'loadedContext'>

/**
 * Tells the user to give Ollama a long context. For a server on another machine, it is said only if a model runs there
 * with too short a one: the user may not be able to change its settings.
 */
export function ContextNote({ access: { local, effective, loadedContext } }: { access: ContextFacts }) {
  const isShort = loadedContext !== null && loadedContext < MIN_CONTEXT
  if (!local && !isShort) return null
  return (
    <Note tone={isShort ? 'warning' : undefined}>
      <p>
        {isShort && `Ollama runs ${effective} with a context of ${counted(loadedContext, 'token')}. `}
        Coding agents need a long context: set Ollama’s context length to 32k or more (Settings in the Ollama
        app, or <code>OLLAMA_CONTEXT_LENGTH={MIN_CONTEXT}</code>).
      </p>
      <ExternalLink marked href={CONTEXT_DOCS}>
        How to set it
      </ExternalLink>
    </Note>
  )
}
