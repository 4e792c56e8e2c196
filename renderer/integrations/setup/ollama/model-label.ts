/** A model of an Ollama server in one line. */
import type { OllamaModel } from '../../../../common/connections'
import { formatBytes } from '../../../ui/format'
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
    cloud ? 'Ollama cloud' : sizeBytes && formatBytes(sizeBytes, 1000),
  ]
    .filter(Boolean)
    .join(' · ')
