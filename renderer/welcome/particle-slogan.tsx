import { type CSSProperties, memo, useDeferredValue, useRef, useState } from "react";
import { brandMark } from "../kit/brand-mark.ts";
import { joinClasses } from "../kit/join-classes.ts";
import { currentLanguage, useText } from "../texts/index.ts";
import { BRAND_NAME, BRAND_PREFIX_LENGTH, splitSloganText } from "./slogan-text.ts";
import { useIdle } from "./use-idle.ts";
import { useParallax } from "./use-parallax.ts";
import "./particle-slogan.css";

const SIGNAL_BARS = [0, 1, 2];
const RAIL_TICKS = Array.from({ length: 28 }, (_, tick) => tick);

/** The place of a part in its row, by which the style sheet staggers its animation. */
const place = (index: number) => ({ "--place": index }) as CSSProperties;

/** The product's name and slogan, animated like an instrument that is switched on. */
export const ParticleSlogan = memo(function ParticleSlogan({ text }: { text: string }) {
  const t = useText();
  const block = useRef<HTMLDivElement>(null);
  useParallax(block);
  const isIdle = useIdle();
  // The letters arrive while the rail grows brighter, and stand still until it has grown dim again.
  const [isArriving, setArriving] = useState(true);
  // The browser needs as long to draw them as for the rest of the window, which therefore comes first.
  const hasParts = useDeferredValue(true, false);
  const className = joinClasses("slogan", isArriving && "is-arriving", isIdle && "is-idle");
  return (
    <div ref={block} className={className} role="img" aria-label={t("app.brandAria", { text })}>
      {hasParts && <SloganParts text={text} onRailTurned={() => setArriving(!isArriving)} />}
    </div>
  );
});

function SloganParts({ text, onRailTurned }: { text: string; onRailTurned: () => void }) {
  const { terminal, world, worldOffset } = splitSloganText(text);
  return (
    <>
      <div className="slogan__field" aria-hidden="true">
        <i className="slogan__crosshair" />
        <i className="slogan__crosshair" />
        <i className="slogan__sweep" />
      </div>
      <div className="slogan__brand" aria-hidden="true">
        <img className="slogan__mark" src={brandMark} alt="" draggable="false" />
        <span>
          {[...BRAND_NAME].map((letter, index) => (
            <span
              // biome-ignore lint/suspicious/noArrayIndexKey: a letter has no identity beyond its position
              key={index}
              className={index < BRAND_PREFIX_LENGTH ? "slogan__letter" : "slogan__letter is-accent"}
              style={place(index)}
            >
              {letter}
            </span>
          ))}
        </span>
        <span className="slogan__signal">
          {SIGNAL_BARS.map((bar) => (
            <i key={bar} style={place(bar)} />
          ))}
        </span>
      </div>
      <div className="slogan__line" aria-hidden="true">
        <SloganWord value={terminal} offset={0} />
        {world && (
          <>
            <span className="slogan__link">
              <i className="slogan__packet" />
            </span>
            <SloganWord value={world} offset={worldOffset} />
          </>
        )}
        <i className="slogan__caret" />
      </div>
      <div className="slogan__rail" aria-hidden="true" onAnimationIteration={onRailTurned}>
        {RAIL_TICKS.map((tick) => (
          <i key={tick} />
        ))}
      </div>
    </>
  );
}

/** A word letter by letter, each with a second layer that flashes when the letter arrives. */
function SloganWord({ value, offset }: { value: string; offset: number }) {
  const isChinese = currentLanguage() === "zh-CN";
  const characters = [...value].map((character) => (isChinese ? toFullWidth(character) : character));
  return (
    <span>
      {characters.map((character, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a letter has no identity beyond its position
        <span key={index} className="slogan__glyph" style={place(offset + index)} data-character={character} />
      ))}
    </span>
  );
}

/** The form of a Latin letter that is as wide as a Chinese character. */
const toFullWidth = (character: string): string =>
  character.replace(/[!-~]/, (letter) => String.fromCharCode(letter.charCodeAt(0) + 0xfee0));
