/** Describes a model of the Plovin Platform in one line, for a menu. */
import type { GatewayModel } from '../../../../main/session/gateway/catalog'

/** "sonnet · tool use: high · 200k context · $3.00 / $15.00 per 1M" */
export const describe = ({ id, toolQuality, contextWindow, pricing }: GatewayModel) =>
  [
    id,
    toolQuality && `tool use: ${toolQuality}`,
    contextWindow && `${contextLabel(contextWindow)} context`,
    pricing && `${price(pricing.input)} / ${price(pricing.output)} per 1M`,
  ]
    .filter(Boolean)
    .join(' · ')

/** "200k" or "1.5M". Some makers count a thousand tokens as 1024: then give that as `thousand`. */
export function contextLabel(tokens: number, thousand = 1000) {
  if (tokens < 1e6) return `${Math.round(tokens / thousand)}k`
  return `${tokens % 1e6 ? (tokens / 1e6).toFixed(1) : tokens / 1e6}M`
}

const price = (usd: number) =>
  `$${usd.toLocaleString('en-US', { minimumFractionDigits: 2, maximumFractionDigits: usd < 1 ? 3 : 2 })}`
