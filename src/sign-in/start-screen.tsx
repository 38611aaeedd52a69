import type {ReactNode} from "react";
import {CubeCreature} from "../people/emblems/emblem-variants.tsx";
import {Aquariums} from "./aquariums.tsx";
import "./start-screen.css";

/** The seed of the aquarium that greets everyone. */
export const WELCOME_SEED = "lumora:welcome";

export interface StartScreenProps {
  readonly label?: string;
  /** Stands above the card. */
  readonly banner?: ReactNode;
  readonly children: ReactNode;
}

/** The ground and the card of every screen that comes before the first project. */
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

/** Something short is under way before there is anything to show. */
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
