import { expect, test } from 'vitest'
import { shownFiles, storedFiles } from './written'

test('what customers have left is told from what programs write for themselves', () => {
  const diff = `C /app
C /app/data
A /app/data/shop.db
C /app/data/orders
A /app/data/orders/1.json
A /app/data/orders/2.json
C /app/.next
C /app/.next/cache
A /app/.next/cache/page.js
D /app/gone
C /etc
C /etc/hosts
C /root
A /root/.node_repl_history
C /tmp
A /tmp/upload
A /uploads
`
  const files = storedFiles(diff)
  expect(files).toEqual([
    '/app/data/shop.db',
    '/app/data/orders/1.json',
    '/app/data/orders/2.json',
    '/uploads',
  ])
  expect(shownFiles(files)).toBe('/app/data/shop.db, /app/data/orders (2 files), /uploads')
  expect(storedFiles('')).toEqual([])
})
