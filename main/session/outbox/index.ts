export { type Fact, type Outbox, outboxOf, sendLeft, tellEnd } from './outbox'
