import type { Migration } from '../migrate'

export const delivery: Migration = {
  number: 5,
  name: 'delivery',
  async up(_tx) {},
}
