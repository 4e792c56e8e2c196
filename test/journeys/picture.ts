// Pictures of the window, in the two sizes that its screens are made for: `PICTURES=folder npm test -- test/journeys/…`

import { join } from 'node:path'
import type { Page } from 'playwright-core'

const SIZES = [
  [1440, 900],
  [1120, 720],
] as const

/** Nothing is taken where PICTURES isn't set. */
export async function picture(page: Page, name: string): Promise<void> {
  const { PICTURES: folder } = process.env
  if (!folder) return
  for (const [width, height] of SIZES) {
    await page.setViewportSize({ width, height })
    await page.screenshot({ path: join(folder, `${name}-${width}.png`) })
  }
}
