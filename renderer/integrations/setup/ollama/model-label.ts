/** A model of an Ollama server in one line. */
import type { OllamaModel } from '../../../../common/connections'
import { contextLabel } from '../mcp/model-label'

/** "qwen3-coder:30b · 30B · Q4_K_M · 256k context · 19 GB" */
export const describe = ({
  name,
  parameterSize,
  quantization,
  contextWindow,
  cloud,
  sizeBytes,
}: OllamaModel) =>
  [
    name,
    parameterSize,
    quantization,
    contextWindow && `${contextLabel(contextWindow, 1024)} context`,
    cloud ? 'Ollama cloud' : sizeBytes && sizeOf(sizeBytes),
  ]
    .filter(Boolean)
    .join(' · ')

const sizeOf = (bytes: number) =>
  bytes < 1e9 ? `${Math.round(bytes / 1e6)} MB` : `${(bytes / 1e9).toFixed(bytes < 1e10 ? 1 : 0)} GB`
