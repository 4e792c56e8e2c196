/** What a coding agent needs of Ollama, and how the user gives it that. */
import type { OllamaAccess } from '../../../../common/connections'
import { counted } from '../../../ui/format'
import { ExternalLink, Note } from '../pieces'

export const PULL_HINT = 'ollama pull qwen3-coder'

const CONTEXT_DOCS = 'https://docs.ollama.com/context-length'

/** In tokens, as Ollama's documentation has it for coding agents. */
const ENOUGH = 64_000

const tokens = (count: number) => counted(count, 'token')

type Context = Pick<OllamaAccess, 'local' | 'effective' | 'loadedContext'>

/** A server elsewhere has somebody else's settings, so only what was seen is said of it. */
export function ContextNote({ access: { local, effective, loadedContext } }: { access: Context }) {
  const isShort = loadedContext !== null && loadedContext < ENOUGH
  if (loadedContext !== null && !isShort)
    return (
      <Note>
        Ollama runs {effective} with a context of {tokens(loadedContext)}.
      </Note>
    )
  if (!local && !isShort) return null
  return (
    <Note tone={isShort ? 'warning' : undefined}>
      <p>
        {isShort
          ? `Ollama runs ${effective} with a context of ${tokens(loadedContext)}. Coding agents need 64k or more.`
          : 'Coding agents need a context of 64,000 tokens or more, and Ollama’s own is often only 4,096.'}{' '}
        Set it in the Ollama app’s Settings, or start the server with{' '}
        <code>OLLAMA_CONTEXT_LENGTH=64000 ollama serve</code>. For one model alone, make another of it with{' '}
        <code>PARAMETER num_ctx 64000</code> in its Modelfile. <code>ollama ps</code> shows what is in force.
      </p>
      <ExternalLink marked href={CONTEXT_DOCS}>
        How to set it
      </ExternalLink>
    </Note>
  )
}
