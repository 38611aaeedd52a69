import {useEffect, useRef} from "react";

/**
 * Returns a ref for a field that is disabled during requests. A disabled field loses the focus and ignores
 * `autoFocus`; this focuses it whenever it becomes enabled, unless the user has moved on to another control.
 */
export function useFocusWhenEnabled(enabled: boolean) {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    const {activeElement, body} = document;
    const isFocusFree = activeElement === body || field.current?.form?.contains(activeElement);
    if (enabled && isFocusFree) field.current?.focus();
  }, [enabled]);
  return field;
}
