import {useLayoutEffect} from "react";
import {personalCursorCssDefault} from "../lib/people/personal/personal-cursor.ts";
import {
  type PersonalCustomization,
  usePersonalCustomization,
} from "../lib/people/personal/personal-customization.ts";
import type {MaybeAccount} from "../lib/storage/account-device-store.ts";

/** Mirrors the account's preferences to CSS variables and attributes on the root element while mounted. */
export function usePersonalCustomizationDocument(accountId: MaybeAccount): PersonalCustomization {
  const customization = usePersonalCustomization(accountId);
  useLayoutEffect(() => {
    const {style, dataset} = document.documentElement;
    const cursor = personalCursorCssDefault(customization);
    if (cursor) style.setProperty("--local-cursor", cursor);
    style.setProperty("--personal-editor-size", `${customization.editorFontSize}px`);
    dataset.personalMotion = customization.reducedMotion;
    dataset.personalCursor = customization.cursorStyle;
    return () => {
      style.removeProperty("--local-cursor");
      style.removeProperty("--personal-editor-size");
      delete dataset.personalMotion;
      delete dataset.personalCursor;
    };
  }, [customization]);
  return customization;
}
