"""Which outputs of a graph can be made, and what is wrong with the others. Numbers that are given as text become numbers."""
from nodes import NODES, inputs_of

NUMBERS = {"INT": int, "FLOAT": float}
TYPES = {**NUMBERS, "STRING": str, "BOOLEAN": bool}
LONG_LIST = 20


def is_link(value):
    return isinstance(value, list) and len(value) == 2 and isinstance(value[0], str) and isinstance(value[1], int)


def check(graph):
    """Answers the sound outputs, the errors by node, and the error that refuses the whole graph."""
    for id, node in graph.items():
        kind = node.get("class_type")
        if kind not in NODES:
            what = f"node {kind} does not exist" if kind else "a node is missing the class_type property"
            return [], [], error("invalid_prompt", f"Cannot execute because {what}.", f"Node ID '#{id}'")
    outputs = [id for id, node in graph.items() if NODES[node["class_type"]]["saves"]]
    if not outputs:
        return [], [], error("prompt_no_outputs", "Prompt has no outputs")
    needed = set().union(*(ancestors(graph, id) for id in outputs))
    found = {id: errors for id in graph if id in needed and (errors := errors_of(graph, id))}
    sound = [id for id in outputs if not found.keys() & ancestors(graph, id)]
    node_errors = {
        id: {
            "errors": errors,
            "dependent_outputs": [output for output in outputs if id in ancestors(graph, output)],
            "class_type": graph[id]["class_type"],
        }
        for id, errors in found.items()
    }
    if sound:
        return sound, node_errors, None
    details = "\n".join(f"{each['message']}: {each['details']}" for errors in found.values() for each in errors)
    return [], node_errors, error("prompt_outputs_failed_validation", "Prompt outputs failed validation", details)


def ancestors(graph, id):
    """With the node itself."""
    found, ahead = set(), [id]
    while ahead:
        id = ahead.pop()
        if id in found or id not in graph:
            continue
        found.add(id)
        ahead += [value[0] for value in graph[id].get("inputs", {}).values() if is_link(value)]
    return found


def errors_of(graph, id):
    node = graph[id]
    given = node.get("inputs", {})
    fields = inputs_of(node["class_type"])
    missing = [
        error("required_input_missing", "Required input is missing", name, input_name=name)
        for name in fields["required"]
        if name not in given
    ]
    known = {**fields["required"], **fields["optional"]}
    judges = NODES[node["class_type"]]["judges"]
    wrong = [value_error(graph, given, name, known[name], judges.get(name)) for name in given if name in known]
    return missing + [each for each in wrong if each]


def value_error(graph, given, name, field, judge):
    value = given[name]
    kind, options = field[0], field[1] if len(field) > 1 else {}
    is_choice = isinstance(kind, list)

    def wrong(type, message, details=name, **more):
        return error(type, message, details, input_name=name, input_config=field, **more)

    if is_link(value):
        source = graph.get(value[0])
        gives = NODES[source["class_type"]]["gives"] if source else ()
        received = gives[value[1]] if value[1] < len(gives) else None
        if received == kind:
            return None
        details = f"{name}, received_type({received}) mismatch input_type({kind})"
        message = "Return type mismatch between linked nodes"
        return wrong("return_type_mismatch", message, details, received_type=received, linked_node=value)
    if not is_choice and kind in TYPES:
        try:
            value = given[name] = TYPES[kind](value)
        except (TypeError, ValueError) as failed:
            message = f"Failed to convert an input value to a {kind} value"
            details = f"{name}, {value}, {failed}"
            return wrong("invalid_input_type", message, details, received_value=value, exception_message=str(failed))
    if judge:
        complaint = judge(value)
        message = "Custom validation failed for node"
        return complaint and wrong("custom_validation_failed", message, f"{name} - {complaint}", received_value=value)
    if is_choice:
        if value not in kind:
            told = kind if len(kind) <= LONG_LIST else f"(list of length {len(kind)})"
            return wrong("value_not_in_list", "Value not in list", f"{name}: '{value}' not in {told}", received_value=value)
    elif kind in NUMBERS:
        for limit, type, word, is_over in (
            ("min", "value_smaller_than_min", "smaller", value < options["min"]),
            ("max", "value_bigger_than_max", "bigger", value > options["max"]),
        ):
            if is_over:
                return wrong(type, f"Value {value} {word} than {limit} of {options[limit]}", received_value=value)
    elif kind not in TYPES:
        message = "Bad linked input, must be a length-2 list of [node_id, slot_index]"
        return wrong("bad_linked_input", message, received_value=value)
    return None


def error(type, message, details="", **extra):
    return {"type": type, "message": message, "details": details, "extra_info": extra}
