const clauseEnds = /(?<=[，。！？；：][”」）]?)(?![”」），。！？；：])|(?=\n)|(?<=\n)/u;

const together = { display: 'inline-block' };

/** A text for the middle of the screen: its lines end where a part of a sentence does, unless that is too long. */
export function Clauses({ text }: { readonly text: string }) {
  if (text === '') return null;
  return text.split(clauseEnds).map((clause, index) =>
    clause === '\n' ? (
      clause
    ) : (
      <span key={index} style={together}>
        {clause}
      </span>
    ),
  );
}
