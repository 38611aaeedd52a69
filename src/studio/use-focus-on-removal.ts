import {type RefObject, useEffectEvent, useLayoutEffect} from "react";
import {focusComposerArea, recoverComposerFocus} from "#src/lib/studio/state/studio-focus.ts";

/**
 * Decides where the focus goes when the calling component unmounts with it: to the composer if the user's own action
 * removed it, and otherwise to nothing that takes text.
 */
export function useFocusOnRemoval(container: RefObject<HTMLElement | null>, isRemovedByUser: boolean): void {
  const release = useEffectEvent((hadFocus: boolean) => {
    if (isRemovedByUser) recoverComposerFocus();
    else if (hadFocus) focusComposerArea();
  });
  // A layout effect is cleaned up while the element is still in the document.
  useLayoutEffect(() => {
    const element = container.current;
    return () => release(element?.contains(document.activeElement) ?? false);
  }, [container]);
}
