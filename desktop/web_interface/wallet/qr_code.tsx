import qrcode from "qrcode-generator";
import { useMemo } from "react";

const SIDE = 320;
const QUIET = 4; // empty modules around the code

// Draws the code in black on white, whatever the theme. Each module has whole pixels.
export function QrCode({ text, title }: { text: string; title: string }) {
  const { path, offset, module } = useMemo(() => {
    const code = qrcode(0, "L");
    code.addData(text, "Byte");
    code.make();
    const count = code.getModuleCount();
    const module = Math.max(1, Math.floor(SIDE / (count + 2 * QUIET)));
    let path = "";
    for (let row = 0; row < count; ++row) {
      for (let column = 0; column < count; ++column) {
        if (code.isDark(row, column)) path += `M${column} ${row}h1v1h-1z`;
      }
    }
    return { path, module, offset: Math.floor((SIDE - count * module) / 2) };
  }, [text]);
  return (
    <svg
      className="qr-code"
      width={SIDE}
      height={SIDE}
      viewBox={`0 0 ${SIDE} ${SIDE}`}
      role="img"
      shapeRendering="crispEdges"
    >
      <title>{title}</title>
      <rect width={SIDE} height={SIDE} fill="#ffffff" />
      <path transform={`translate(${offset} ${offset}) scale(${module})`} d={path} />
    </svg>
  );
}
