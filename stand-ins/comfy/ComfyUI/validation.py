"""Which outputs of a graph can be made, and what is wrong with the others."""
from nodes import NODES, inputs_of


def is_link(value):
    return isinstance(value, list) and len(value) == 2 and isinstance(value[0], str) and isinstance(value[1], int)


def check(graph):
    """Answers the sound outputs, the errors by node, and the error that refuses the whole graph."""
    unknown = [(id, node.get("class_type")) for id, node in graph.items() if node.get("class_type") not in NODES]
    if unknown:
        id, kind = unknown[0]
        return [], {}, error("missing_node_type", f"Node '{kind}' not found.", f"Node ID '#{id}'")
    outputs = [id for id, node in graph.items() if NODES[node["class_type"]]["saves"]]
    if not outputs:
        return [], {}, error("prompt_no_outputs", "Prompt has no outputs")
    found = {id: errors for id in graph if (errors := errors_of(graph, id))}
    sound = [id for id in outputs if not found.keys() & ancestors(graph, id)]
    node_errors = {
        id: {
            "errors": errors,
            "dependent_outputs": [output for output in outputs if id in ancestors(graph, output)],
            "class_type": graph[id]["class_type"],
        }
        for id, errors in found.items()
    }
    return sound, node_errors, None if sound else error("prompt_outputs_failed_validation", "Prompt outputs failed validation")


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
        error("required_input_missing", "Required input is missing", name)
        for name in fields["required"]
        if name not in given
    ]
    known = {**fields["required"], **fields["optional"]}
    wrong = [value_error(graph, name, known[name], value) for name, value in given.items() if name in known]
    return missing + [each for each in wrong if each]


def value_error(graph, name, field, value):
    kind, options = field[0], field[1] if len(field) > 1 else {}
    if is_link(value):
        source = graph.get(value[0])
        gives = NODES[source["class_type"]]["gives"] if source else ()
        if value[1] >= len(gives) or gives[value[1]] != kind:
            return error("return_type_mismatch", "Return type mismatch between linked nodes", name)
    elif isinstance(kind, list):
        if value not in kind:
            return error("value_not_in_list", "Value not in list", f"{name}: '{value}' not in {kind}")
    elif kind in ("INT", "FLOAT"):
        if not isinstance(value, (int, float)):
            return error("invalid_input_type", "Failed to convert an input value", name)
        if value < options["min"]:
            return error("value_smaller_than_min", f"Value {value} smaller than min of {options['min']}", name)
        if value > options["max"]:
            return error("value_bigger_than_max", f"Value {value} bigger than max of {options['max']}", name)
    elif kind not in ("STRING", "BOOLEAN"):
        return error("bad_linked_input", "Bad linked input, must be a length-2 list of [node_id, slot_index]", name)
    return None


def error(kind, message, details=""):
    return {"type": kind, "message": message, "details": details, "extra_info": {}}
