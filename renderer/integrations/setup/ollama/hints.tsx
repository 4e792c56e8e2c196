/** What a coding agent needs of Ollama, and how the user gives it that. */
import { ExternalLink, Note } from '../pieces'

export const PULL_HINT = 'ollama pull qwen3-coder'

const CONTEXT_DOCS = 'https://docs.ollama.com/context-length'

export const ContextNote = () => (
  <Note>
    <p>
      Coding agents need a long context, and Ollama’s own is often too short: set it to 64k or more (Settings
      in the Ollama app, or <code>OLLAMA_CONTEXT_LENGTH=64000 ollama serve</code>).
    </p>
    <ExternalLink marked href={CONTEXT_DOCS}>
      How to set it
    </ExternalLink>
  </Note>
)
