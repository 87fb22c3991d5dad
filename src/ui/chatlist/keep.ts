/** Elements that outlive a redraw. Whatever changes around it, the row under a finger or the focus stays the same element. */

export interface View<Model> {
  el: HTMLElement
  show(model: Model): void
}

export interface Pool<Model> {
  /** The element of `key`, made at the first asking, showing `model`. */
  take(key: string, model: Model): HTMLElement
  /** Ends a drawing: what it did not take is let go. */
  sweep(): void
}

export function createPool<Model>(build: (first: Model) => View<Model>): Pool<Model> {
  let before = new Map<string, View<Model>>()
  let taken = new Map<string, View<Model>>()
  return {
    take(key, model) {
      // The other end may list one id twice.
      let ownKey = key
      while (taken.has(ownKey)) ownKey += '\0'
      const view = before.get(ownKey) ?? build(model)
      taken.set(ownKey, view)
      view.show(model)
      return view.el
    },
    sweep() {
      before = taken
      taken = new Map()
    },
  }
}

/** Makes `children` the children of `parent`, and leaves alone those that already stand in order. */
export function arrange(parent: HTMLElement, children: HTMLElement[]): void {
  const wanted = new Set<Element>(children)
  for (const child of [...parent.children]) if (!wanted.has(child)) child.remove()
  let next = parent.firstElementChild
  for (const child of children) {
    if (child === next) next = child.nextElementSibling
    else parent.insertBefore(child, next)
  }
}
