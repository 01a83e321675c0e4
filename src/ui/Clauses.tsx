const clauseEnds = /(?<=[，。！？；：][”」）]?)(?![”」），。！？；：])|(?=\n)|(?<=\n)/u;

const together = { display: 'inline-block' };

/** Text that wraps after punctuation where possible. Looks best for centred messages. */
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
