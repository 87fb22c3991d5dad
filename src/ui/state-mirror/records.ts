/** What `/me/state-mirror` answers, at any of its levels. Any field may be missing. */

import { asNumber } from '@/util/read'
import { anything, type Fields, flag, id, text } from '@/util/shape'

export type Step = Partial<{
  index: number
  task: string
  status: string
  computer: string
  assignee: string
  owner: string
  ownerIncarnation: string
  result: string
  startedAt: number
  endedAt: number
  leaseUntil: number
  /** As the connector wrote it. */
  codeHealth: unknown
}>

export type Order = Partial<{
  orderId: string
  title: string
  status: string
  createdAt: number
  settledAt: number
  totalSteps: number
  unfinishedSteps: number
  steps: Step[]
  /** These two of a sub-order. */
  doneSteps: number
  stepCount: number
}>

export type Mirror = Partial<{
  unfinished: Order[]
  awaitingDelivery: Order[]
  recentSettled: Order[]
  order: Order
  complete: boolean
  participants: string[]
  children: Order[]
  step: Step
  claimNote: string
}>

const STEP: Fields<Step> = {
  index: asNumber,
  task: text,
  status: text,
  computer: text,
  assignee: text,
  owner: text,
  ownerIncarnation: id,
  result: text,
  startedAt: asNumber,
  endedAt: asNumber,
  leaseUntil: asNumber,
  codeHealth: anything,
}

const ORDER: Fields<Order> = {
  orderId: id,
  title: text,
  status: text,
  createdAt: asNumber,
  settledAt: asNumber,
  totalSteps: asNumber,
  unfinishedSteps: asNumber,
  steps: [STEP],
  doneSteps: asNumber,
  stepCount: asNumber,
}

export const MIRROR: Fields<Mirror> = {
  unfinished: [ORDER],
  awaitingDelivery: [ORDER],
  recentSettled: [ORDER],
  order: ORDER,
  complete: flag,
  participants: [text],
  children: [ORDER],
  step: STEP,
  claimNote: text,
}
