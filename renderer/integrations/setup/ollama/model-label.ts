/** Describes a model of an Ollama server in one line, for a menu. */
import type { OllamaModel } from '../../../../common/connections'
import { contextLabel } from '../mcp/model-label'

/** "qwen3-coder:30b · 30B · Q4_K_M · 256k context · 19 GB" */
export function describe(model: OllamaModel) {
  const { name, parameterSize, quantization, contextWindow, cloud, sizeBytes } = model
  const context = contextWindow && `${contextLabel(contextWindow, 1024)} context`
  const size = cloud ? 'Ollama cloud' : sizeBytes && sizeOf(sizeBytes)
  return [name, parameterSize, quantization, context, size].filter(Boolean).join(' · ')
}

/** "850 MB", "4.7 GB", "19 GB" */
function sizeOf(bytes: number) {
  if (bytes < 1e9) return `${Math.round(bytes / 1e6)} MB`
  return `${(bytes / 1e9).toFixed(bytes < 1e10 ? 1 : 0)} GB`
}
