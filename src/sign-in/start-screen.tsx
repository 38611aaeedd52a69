import type {ReactNode} from "react";
import {CubeCreature} from "../people/emblems/emblem-variants.tsx";
import {Aquariums} from "./aquariums.tsx";
import "./start-screen.css";

/** The seed of the emblem shown before sign-in. */
export const WELCOME_SEED = "lumora:welcome";

export interface StartScreenProps {
  readonly label?: string;
  /** Shown above the card. */
  readonly banner?: ReactNode;
  readonly children: ReactNode;
}

/** The centred card layout of the sign-in, profile, reconnect and error screens. */
export function StartScreen({label, banner, children}: StartScreenProps) {
  return (
    <main className="start-screen" aria-label={label}>
      <Aquariums />
      <div className="start-column">
        {banner}
        <div className="start-card">{children}</div>
      </div>
    </main>
  );
}

/** A full-screen loading state. */
export function OpeningScreen({label, children}: {readonly label: string; readonly children?: ReactNode}) {
  return (
    <main className="start-screen" aria-label={label} aria-busy="true">
      <div className="opening">
        {children}
        <CubeCreature seed={WELCOME_SEED} />
        <p role="status">Opening your space…</p>
      </div>
    </main>
  );
}
