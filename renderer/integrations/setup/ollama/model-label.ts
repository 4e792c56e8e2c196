/** A model of an Ollama server in one line. */
import type { OllamaModel } from '../../../../main/connectors/ollama/server'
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
    cloud ? 'Ollama cloud' : sizeBytes && sizeLabel(sizeBytes),
  ]
    .filter(Boolean)
    .join(' · ')

function sizeLabel(bytes: number) {
  if (bytes < 1e9) return `${Math.round(bytes / 1e6)} MB`
  return `${(bytes / 1e9).toFixed(bytes < 1e10 ? 1 : 0)} GB`
}
