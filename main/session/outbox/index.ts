export { type Fact, type Outbox, outboxOf, tellEnd } from './outbox'
