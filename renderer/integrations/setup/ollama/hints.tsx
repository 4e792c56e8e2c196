/** What a coding agent needs of Ollama, and how the user gives it that. */
import type { OllamaAccess } from '../../../../common/connections'
import { counted } from '../../../ui/format'
import { ExternalLink, Note } from '../pieces'

export const PULL_HINT = 'ollama pull qwen3-coder'

const CONTEXT_DOCS = 'https://docs.ollama.com/context-length'

/** In tokens: less cuts off what an agent was told. */
const ENOUGH = 32_768

type Context = Pick<OllamaAccess, 'local' | 'effective' | 'loadedContext'>

/** A server elsewhere has somebody else's settings, so only what was seen is said of it. */
export function ContextNote({ access: { local, effective, loadedContext } }: { access: Context }) {
  const isShort = loadedContext !== null && loadedContext < ENOUGH
  if (!local && !isShort) return null
  return (
    <Note tone={isShort ? 'warning' : undefined}>
      <p>
        {isShort && `Ollama runs ${effective} with a context of ${counted(loadedContext, 'token')}. `}
        Coding agents need a long context: set Ollama’s context length to 32k or more (Settings in the Ollama
        app, or <code>OLLAMA_CONTEXT_LENGTH={ENOUGH}</code>).
      </p>
      <ExternalLink marked href={CONTEXT_DOCS}>
        How to set it
      </ExternalLink>
    </Note>
  )
}
