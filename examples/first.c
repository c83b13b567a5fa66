/* Joins two round pads that overlap and prints the copper's area. */
#include <mat/cont.h>
#include <mat/cop.h>
#include <stdio.h>

int main(void) {
    const int32_t mm = 400000; /* board units */
    const mat__circle_t pad1 = {{0, 0}, mm}, pad2 = {{mm, 0}, mm};
    mat__cont_rec_t *cont1 = NULL, *cont2 = NULL, *copper = NULL;
    double area = 0;

    int32_t status = mat__cont_circle(&pad1, &cont1);
    if (status == 0) status = mat__cont_circle(&pad2, &cont2);
    if (status == 0) status = mat__cop_union(cont1, cont2, &copper, NULL);
    if (status == 0) status = mat__cont_calc_area(copper, &area);
    if (status != 0) {
        printf("failed with status %d\n", status);
        return 1;
    }
    printf("%.2f square millimetres\n", area / mm / mm);

    mat__cont_free(cont1);
    mat__cont_free(cont2);
    mat__cont_free(copper);
    return 0;
}
